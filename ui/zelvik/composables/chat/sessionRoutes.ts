// The bridge's /ai-runtime/session routes.

import { fetchBridge, requestBridge } from '../useBridge'
import type { Session } from '../../utils/chat/conversations'
import type { Admission, Posture, RuntimeEvent } from '../../utils/chat/protocol'
import { readEventStream } from '../../utils/eventStream'
import type { OfficeArtifact } from '../../utils/office/artifact'

const PAGE_SIZE = 500
const PARALLEL_PAGES = 4

const sessionPath = (...parts: string[]) => `/ai-runtime/session/${parts.map(encodeURIComponent).join('/')}`

export const postToSession = (parts: string[], body: object) =>
  requestBridge<unknown>(sessionPath(...parts), { method: 'POST', body })

interface AdmissionRequest {
  ClientRequestID: string
  TransitionClientRequestID?: string
  LogicalConversationID: string
  Feature: string
  ProviderInstanceID: string
  Model: string
  PermissionPosture: Posture
  ToolProfile: string
}

/** Creates the session or switches it to its selection, as needed. Repeating it changes nothing. */
export const admitSession = (request: AdmissionRequest) =>
  requestBridge<Admission>(sessionPath(), { method: 'POST', retry: true, body: { ...request, Surface: 'desktop' } })

export const admitToConversation = (id: string, { admissionKey, selection, posture, toolProfile }: Session) =>
  admitSession({
    ClientRequestID: admissionKey,
    TransitionClientRequestID: selection.key,
    LogicalConversationID: `conversation:${id}`,
    Feature: 'general',
    ProviderInstanceID: selection.providerId,
    Model: selection.modelId,
    PermissionPosture: posture,
    ToolProfile: toolProfile,
  })

/** False for a session of another user. */
export const hasEvents = async (sessionId: string) =>
  (await requestBridge<RuntimeEvent[]>(`${sessionPath(sessionId, 'event')}?limit=1`)).length > 0

/** All events after a sequence. As sequences have no gaps, several pages can be requested at once. */
export async function eventsAfter(sessionId: string, after: number): Promise<RuntimeEvent[]> {
  const page = (offset: number) =>
    requestBridge<RuntimeEvent[]>(`${sessionPath(sessionId, 'event')}?after=${after + offset}&limit=${PAGE_SIZE}`)
  const events: RuntimeEvent[] = []
  for (let count = 1; ; count = PARALLEL_PAGES) {
    const pages = await Promise.all(
      Array.from({ length: count }, (_, index) => page(events.length + index * PAGE_SIZE)),
    )
    for (const each of pages) {
      events.push(...each)
      if (each.length < PAGE_SIZE) return events
    }
  }
}

/** What the assistant has prepared for an office file. */
export const officeArtifact = ({ sessionId, id }: { sessionId: string; id: string }) =>
  requestBridge<OfficeArtifact>(sessionPath(sessionId, 'artifact', id))

/** Runs a turn and yields its events. Throws if the stream breaks off; the turn then goes on in the bridge. */
export async function* runTurn(sessionId: string, body: object, signal: AbortSignal): AsyncGenerator<RuntimeEvent> {
  const response = await fetchBridge(sessionPath(sessionId, 'turn'), { method: 'POST', body, signal })
  for await (const { event, data } of readEventStream(response)) {
    if (event === 'done') return
    if (event === 'runtime') yield JSON.parse(data)
  }
  throw new Error('the bridge went away before it answered')
}
