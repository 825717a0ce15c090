// Recording state. The bridge opens a transcription session, the shell streams audio to it, and the transcript arrives
// over a WebSocket. Recording continues while other pages are shown. The bridge replays only a running session, so the
// session and the transcript are kept in localStorage.

import { computed, effectScope, reactive, shallowRef, watch } from 'vue'
import { describeError, type UserError } from '../utils/errors'
import { readStored, writeStored } from '../utils/storage'
import { addTranscriptLine, type TranscribeEvent, type TranscriptLine } from '../utils/transcript'
import { requestBridge, bridge, bridgeReady, sleep } from './useBridge'
import { invoke, listen } from './useShell'
import { useTask } from './useTask'

export interface CaptureDevices {
  inputs: { id: string; name: string; default: boolean }[]
  loopback_supported: boolean
}

interface CaptureStatus {
  state: 'idle' | 'recording' | 'error'
  error: string | null
}

interface Session {
  SessionID: string
  Pin: string
}

export interface Transcript {
  sessionId: string
  startedAt: number
  lines: TranscriptLine[]
  /** The session ended without its last event. */
  interrupted?: boolean
  /** Set once it has been saved as a document. */
  documentId?: number
}

const STORAGE_KEY = 'recording'
const RECONNECT_DELAY_MS = 500

/** What the shell is doing. */
export const capture = reactive({ running: false, error: undefined as UserError | undefined })

export const recording = reactive({
  sources: { microphone: true, device: '', system: false, model: '' },
  /** Set until the bridge has transcribed the last segment, which can be well after the capture has stopped. */
  session: undefined as Session | undefined,
  transcript: undefined as Transcript | undefined,
})

/** What can be recorded now; undefined until the shell has looked. */
export const captureDevices = shallowRef<CaptureDevices>()

/** The user's choice, without what is missing at the moment. It counts again once the device is back. */
export const usableSources = computed(() => {
  const { microphone, device, system } = recording.sources
  if (!captureDevices.value) return { microphone, device, system }
  const { inputs, loopback_supported } = captureDevices.value
  return {
    microphone: microphone && inputs.length > 0,
    device: inputs.some(({ id }) => id === device) ? device : '',
    system: system && loopback_supported,
  }
})

let starting = new AbortController()

export const cancelRecordingStart = () => starting.abort()

export const startRecording = useTask(async (model: string) => {
  const { microphone, device, system } = usableSources.value
  const channels = [microphone && 'mic', system && 'system'].filter(Boolean)
  const { signal } = (starting = new AbortController())
  capture.error = undefined
  try {
    const body = { Channels: channels, Model: model }
    const session = await requestBridge<Session>('/transcribe/session', { method: 'POST', body, signal })
    recording.session = session
    const { SessionID: sessionId, Pin: pin } = session
    await invoke('capture_start', {
      args: { port: bridge.port, sessionId, pin, channels, micDeviceId: device || null, includeSystem: system },
    })
    if (signal.aborted) await invoke('capture_stop')
    void followSession(session)
  } catch (reason) {
    if (recording.session) await endSession(recording.session)
    recording.session = undefined
    if (!signal.aborted) throw reason
  }
})

export const stopRecording = useTask(() => invoke('capture_stop'))

let resumed = false

/** Restores the stored state, and attaches to a session that is still running. Later calls do nothing. */
export async function resumeRecording() {
  if (resumed || !window.zelvik) return
  resumed = true
  Object.assign(recording, readStored<object>(STORAGE_KEY, {}))
  // Detached, so that it outlives the calling component.
  effectScope(true).run(() => watch(recording, () => writeStored(STORAGE_KEY, recording)))
  const { session } = recording
  listen('capture-state', applyCaptureStatus)
  applyCaptureStatus(await invoke<CaptureStatus>('capture_status'))
  if (!session) return
  void followSession(session)
  // After a reload in the middle of a start, no audio will come.
  if (!capture.running) await endSession(session)
}

function applyCaptureStatus({ state, error }: CaptureStatus) {
  capture.running = state === 'recording'
  capture.error = error ? describeError(error) : undefined
}

// It fails only if the session is already over.
const endSession = ({ SessionID, Pin }: Session) =>
  requestBridge(`/transcribe/session/${SessionID}/stop`, { method: 'POST', body: { Pin } }).catch(() => {})

async function followSession(session: Session) {
  if (recording.transcript?.sessionId !== session.SessionID) {
    recording.transcript = { sessionId: session.SessionID, startedAt: Date.now(), lines: [] }
  }
  const { transcript } = recording
  let outcome
  while ((outcome = await receiveEvents(session, transcript)) === 'dropped') await sleep(RECONNECT_DELAY_MS)
  transcript.interrupted = outcome === 'refused'
  // A silent device sends nothing, so the shell may not have noticed that the session is gone.
  if (transcript.interrupted && capture.running) await stopRecording.run()
  recording.session = undefined
}

async function receiveEvents({ SessionID, Pin }: Session, transcript: Transcript) {
  await bridgeReady()
  return new Promise<'done' | 'dropped' | 'refused'>((resolve) => {
    const socket = new WebSocket(`ws://127.0.0.1:${bridge.port}/transcribe/events?session=${SessionID}&pin=${Pin}`)
    let opened = false
    socket.onopen = () => (opened = true)
    socket.onmessage = ({ data }) => {
      const event: TranscribeEvent = JSON.parse(data)
      if (event.Type === 'done') resolve('done')
      else addTranscriptLine(transcript.lines, event)
    }
    socket.onclose = ({ reason }) => resolve(reason === 'done' ? 'done' : opened ? 'dropped' : 'refused')
  })
}
