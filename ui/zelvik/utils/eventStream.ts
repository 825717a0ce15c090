import { EventSourceParserStream, type EventSourceMessage } from 'eventsource-parser/stream'

/** The server-sent events of a response. Leaving the loop early closes the connection; a broken one throws. */
export async function* readEventStream(response: Response): AsyncGenerator<EventSourceMessage> {
  const reader = response
    .body!.pipeThrough(new TextDecoderStream())
    .pipeThrough(new EventSourceParserStream())
    .getReader()
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) yield next.value
  } finally {
    reader.cancel().catch(() => {})
  }
}
