import { expect, test, vi } from 'vitest'
import { readEventStream } from './eventStream'

test('reads events that arrive byte by byte, and closes the connection when the loop ends early', async () => {
  const cancel = vi.fn()
  const body = new ReadableStream({
    start(controller) {
      const text = ': comment\n\ndata: Grüße\n\nevent: done\ndata: {}\n\n'
      for (const byte of new TextEncoder().encode(text)) controller.enqueue(Uint8Array.of(byte))
    },
    cancel,
  })
  const received = []
  for await (const { event, data } of readEventStream(new Response(body))) {
    received.push([event, data])
    if (event === 'done') break
  }
  expect(received).toEqual([
    [undefined, 'Grüße'],
    ['done', '{}'],
  ])
  await vi.waitFor(() => expect(cancel).toHaveBeenCalled(), 10_000)
})
