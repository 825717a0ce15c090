import { beforeEach, expect, test, vi } from 'vitest'
import { fetchBridge } from './useBridge'
import { discardDownload, findDownload, modelDownloads, startDownload, stopDownload } from './useModelDownloads'

vi.mock('./useBridge')

const finished = { file: 'model', phase: 'done', bytes: 0, total: 0 }
let streams: Record<string, ReadableStreamDefaultController>

async function finish(id: string, ...frames: object[]) {
  await vi.waitFor(() => expect(streams[id]).toBeDefined(), 10_000)
  for (const frame of frames) streams[id]!.enqueue(new TextEncoder().encode(`data: ${JSON.stringify(frame)}\n\n`))
  streams[id]!.close()
  delete streams[id]
}

beforeEach(() => {
  streams = {}
  modelDownloads.length = 0
  vi.mocked(fetchBridge).mockImplementation(async (path, options) => {
    const start = (controller: ReadableStreamDefaultController) => {
      streams[path.split('/').at(-1)!] = controller
      options!.signal!.onabort = () => controller.error(new Error('aborted'))
    }
    return new Response(new ReadableStream({ start }))
  })
})

test('one download runs at a time, and stopping it starts the next', async () => {
  startDownload('a')
  startDownload('b')
  expect(Object.keys(streams)).toEqual(['a'])
  stopDownload(findDownload('a')!)
  await finish('b', finished)
  await vi.waitFor(() => expect(modelDownloads).toMatchObject([{ id: 'a', state: 'stopped' }]), 10_000)
})

test('a discarded download is forgotten, and the next one runs', async () => {
  startDownload('a')
  startDownload('b')
  discardDownload('a')
  await vi.waitFor(() => expect(streams.b).toBeDefined(), 10_000)
  expect(modelDownloads).toMatchObject([{ id: 'b', state: 'running' }])
  await finish('b', finished)
  await vi.waitFor(() => expect(modelDownloads).toEqual([]), 10_000)
})

test('an error frame fails the download', async () => {
  startDownload('a')
  await finish('a', { ...finished, phase: 'error', error: 'sha mismatch for a.gguf' })
  await vi.waitFor(() => expect(modelDownloads).toMatchObject([{ state: 'failed' }]), 10_000)
  expect(modelDownloads[0]!.error!.text).toMatch('damaged')
})

test('a stream that ends early is requested again, but not forever', async () => {
  startDownload('a')
  for (let attempt = 0; attempt < 3; attempt++) await finish('a', { file: 'model', phase: 'done', bytes: 7, total: 7 })
  await vi.waitFor(() => expect(modelDownloads).toMatchObject([{ state: 'failed' }]), 10_000)
})
