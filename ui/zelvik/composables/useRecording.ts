// A recording joins three hands: the bridge opens a transcription session, the shell sends it the sound, and the
// text comes back to this page. It goes on while other pages are shown.

import { reactive } from 'vue'
import { explain, type Trouble } from '../utils/trouble'
import { askBridge, bridge } from './useBridge'
import { invoke } from './useShell'

interface CaptureStatus {
  state: 'idle' | 'recording' | 'error'
  error: string | null
}

export interface Line {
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
  trouble: undefined as Trouble | undefined,
  lines: [] as Line[],
  /** Stretches that could not be turned into text. */
  gaps: 0,
})

export function followCapture({ state, error }: CaptureStatus) {
  recording.state = state
  recording.trouble = error ? explain(error) : undefined
}

export async function startRecording(model: string, { microphone, device, system }: Sources) {
  const channels = [microphone && 'mic', system && 'system'].filter(Boolean)
  const session = await askBridge<{ SessionID: string; Pin: string }>('/transcribe/session', {
    method: 'POST',
    body: { Channels: channels, Model: model },
  })
  const { SessionID: sessionId, Pin: pin } = session
  recording.lines = []
  recording.gaps = 0
  followText(sessionId, pin)
  try {
    await invoke('capture_start', {
      args: { port: bridge.port, sessionId, pin, channels, micDeviceId: device || null, includeSystem: system },
    })
  } catch (reason) {
    await askBridge(`/transcribe/session/${sessionId}/stop`, { method: 'POST', body: { Pin: pin } }).catch(() => {})
    throw reason
  }
}

function followText(session: string, pin: string) {
  const socket = new WebSocket(`ws://127.0.0.1:${bridge.port}/transcribe/events?session=${session}&pin=${pin}`)
  socket.onmessage = ({ data }) => {
    const { Type, State, Channel = '', StartMs, Text = '' }: TranscribeEvent = JSON.parse(data)
    if (Type === 'segment') recording.lines.push({ channel: Channel, start: StartMs, text: Text })
    if (State === 'segment-error' || State === 'overrun') recording.gaps++
  }
}
