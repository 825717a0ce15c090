// Pictures that are pasted into a task.

import type { RunImage } from './runForm'

const MAX_IMAGES = 10
const MAX_BYTES = 5 << 20
const types = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']

/** Adds the files to the images. Throws if the bridge would refuse them. */
export async function readImages(images: RunImage[], files: File[]): Promise<RunImage[]> {
  if (images.length + files.length > MAX_IMAGES) throw new Error(`A task can have ${MAX_IMAGES} pictures. Remove some.`)
  const added = files.map(async (file, index) => {
    if (!types.includes(file.type))
      throw new Error('Only PNG, JPEG, WebP and GIF pictures can be used. Convert it first.')
    if (file.size > MAX_BYTES) throw new Error('A picture can have 5 MB. Make it smaller.')
    return { Name: `Picture ${images.length + index + 1}`, ContentType: file.type, Data: await toBase64(file) }
  })
  return [...images, ...(await Promise.all(added))]
}

async function toBase64(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const CHUNK = 0x8000 // a call takes only so many arguments
  let text = ''
  for (let start = 0; start < bytes.length; start += CHUNK)
    text += String.fromCharCode(...bytes.subarray(start, start + CHUNK))
  return btoa(text)
}
