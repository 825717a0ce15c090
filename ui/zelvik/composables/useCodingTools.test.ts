import { expect, test, vi } from 'vitest'
import { fetchBridge } from './useBridge'
import { install, installOf, type CodingTool } from './useCodingTools'

vi.mock('./useBridge')

const tool = (id: string): CodingTool => ({ id, label: id, installed: false, signed_in: false, actions: ['install'] })

test('tools are installed one after the other, and stopping one starts the next', async () => {
  const streams: ReadableStreamDefaultController[] = []
  vi.mocked(fetchBridge).mockImplementation(async (_, options) => {
    const start = (controller: ReadableStreamDefaultController) => {
      streams.push(controller)
      options!.signal!.onabort = () => controller.error(new Error('aborted'))
    }
    return new Response(new ReadableStream({ start }))
  })
  const claude = tool('claude-code')
  const codex = tool('codex-cli')
  const cursor = tool('cursor-agent')
  const installs = [install(claude), install(cursor), install(codex)]
  await vi.waitFor(() => expect(streams).toHaveLength(1), 10_000)
  installOf(cursor)!.stop()
  expect(installOf(cursor)!.busy).toBe(false)
  installOf(claude)!.stop()
  await vi.waitFor(() => expect(streams).toHaveLength(2), 10_000)
  expect(installOf(claude)).toMatchObject({ busy: false, done: false })
  expect(installOf(claude)!.error).toBeUndefined()

  streams[1]!.enqueue(new TextEncoder().encode('data: {"phase":"done"}\n\n'))
  streams[1]!.close()
  await Promise.all(installs)
  expect(installOf(codex)).toMatchObject({ busy: false, done: true })
})
