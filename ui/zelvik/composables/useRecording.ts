// Recording state. The bridge opens a transcription session, the shell streams audio to it, and the transcript arrives
// over a WebSocket. Recording continues while other pages are shown.

import { reactive } from 'vue'
import { describeError, type UserError } from '../utils/errors'
import { requestBridge, bridge } from './useBridge'
import { invoke } from './useShell'

interface CaptureStatus {
  state: 'idle' | 'recording' | 'error'
  error: string | null
}

export interface TranscriptLine {
  channel: string
  start: number
  text: string
}

interface TranscribeEvent {
  Type: string
  State?: string
  Channel?: string
  StartMs: number
  Text?: string
}

export interface Sources {
  microphone: boolean
  device: string
  system: boolean
}

export const recording = reactive({
  state: 'idle' as CaptureStatus['state'],
  error: undefined as UserError | undefined,
  lines: [] as TranscriptLine[],
  /** The number of segments that could not be transcribed. */
  gaps: 0,
})

export function applyCaptureStatus({ state, error }: CaptureStatus) {
  recording.state = state
  recording.error = error ? describeError(error) : undefined
}

export async function startRecording(model: string, { microphone, device, system }: Sources) {
  const channels = [microphone && 'mic', system && 'system'].filter(Boolean)
  const session = await requestBridge<{ SessionID: string; Pin: string }>('/transcribe/session', {
    method: 'POST',
    body: { Channels: channels, Model: model },
  })
  const { SessionID: sessionId, Pin: pin } = session
  recording.lines = []
  recording.gaps = 0
  subscribeToTranscript(sessionId, pin)
  try {
    await invoke('capture_start', {
      args: { port: bridge.port, sessionId, pin, channels, micDeviceId: device || null, includeSystem: system },
    })
  } catch (reason) {
    await requestBridge(`/transcribe/session/${sessionId}/stop`, { method: 'POST', body: { Pin: pin } }).catch(() => {})
    throw reason
  }
}

function subscribeToTranscript(session: string, pin: string) {
  const socket = new WebSocket(`ws://127.0.0.1:${bridge.port}/transcribe/events?session=${session}&pin=${pin}`)
  socket.onmessage = ({ data }) => {
    const { Type, State, Channel = '', StartMs, Text = '' }: TranscribeEvent = JSON.parse(data)
    if (Type === 'segment') recording.lines.push({ channel: Channel, start: StartMs, text: Text })
    if (State === 'segment-error' || State === 'overrun') recording.gaps++
  }
}
