// Makes the file that an assistant has prepared, and checks it.

import { strFromU8, unzipSync } from 'fflate'
import type { OfficeArtifact } from './artifact'
import { linesOf } from './textSize'

// The libraries are large, and most people need one of them at a time.
const makers = {
  word: () => import('./word'),
  spreadsheet: () => import('./spreadsheet'),
  presentation: () => import('./presentation'),
}

export async function makeOfficeFile({ Kind, Spec }: OfficeArtifact): Promise<Uint8Array> {
  const spec = withoutControls(Spec)
  const { makeFile } = await makers[Kind]()
  const file = await makeFile(spec as never)
  const texts = textsIn(file)
  const missing = textsOf(spec).find((text) => !texts.has(text))
  if (missing) throw new Error(`the file lacks the text "${missing.slice(0, 100)}"`)
  return file
}

/** XML can't hold these characters. */
const controls = /[\p{Cs}\p{Noncharacter_Code_Point}\uFFFD]|(?![\t\n\r])\p{Cc}/gu

const withoutControls = <T>(spec: T): T =>
  JSON.parse(JSON.stringify(spec), (_, value) => (typeof value === 'string' ? value.replace(controls, '') : value))

const trimmedLines = (text: string) => linesOf(text).flatMap((line) => line.trim() || [])

/** The lines of all texts, but not the names of sheets. */
function textsOf(value: unknown): string[] {
  if (typeof value === 'string') return trimmedLines(value)
  if (!value || typeof value !== 'object') return []
  return Object.entries(value).flatMap(([key, member]) => (key === 'name' ? [] : textsOf(member)))
}

/** The lines of all texts in a file. Throws if a part of it can't be read. */
function textsIn(file: Uint8Array): Set<string> {
  const texts = new Set<string>()
  for (const [name, part] of Object.entries(unzipSync(file))) {
    if (!/\.(xml|rels)$/.test(name)) continue
    const xml = new DOMParser().parseFromString(strFromU8(part), 'application/xml')
    if (xml.getElementsByTagName('parsererror').length) throw new Error(`the file's part ${name} is damaged`)
    for (const element of Array.from(xml.getElementsByTagNameNS('*', 't')))
      for (const line of trimmedLines(element.textContent ?? '')) texts.add(line)
  }
  return texts
}
