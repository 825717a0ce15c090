import { EventSourceParserStream, type EventSourceMessage } from 'eventsource-parser/stream'

// The engine opens at most six connections to the bridge, and each stream holds one.
export const MAX_STREAMS = 3
let open = 0

/** How many event streams this window is reading. */
export const openStreams = () => open

/** The server-sent events of a response. Leaving the loop early closes the connection; a broken one throws. */
export async function* readEventStream(response: Response): AsyncGenerator<EventSourceMessage> {
  const reader = response
    .body!.pipeThrough(new TextDecoderStream())
    .pipeThrough(new EventSourceParserStream())
    .getReader()
  open++
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) yield next.value
  } finally {
    open--
    reader.cancel().catch(() => {})
  }
}
