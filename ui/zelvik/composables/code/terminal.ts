// Shells with the environment of a coding tool. A shell lives as long as its connection, so it is kept when the user
// goes to another page.

import { reactive } from 'vue'
import type { Terminal } from '@xterm/xterm'
import type { FitAddon } from '@xterm/addon-fit'
import { bridge, bridgeReady } from '../useBridge'
import { describeError } from '../../utils/errors'

const MAX_MESSAGE = 16 << 10 // the bridge closes a terminal that gets more than 32 KiB at once
const terminals = new Map<string, ToolTerminal>()

/** The shell for "claude" or "codex". It starts when it is first asked for. */
export function terminalOf(tool: string): ToolTerminal {
  if (!terminals.has(tool)) terminals.set(tool, new ToolTerminal(tool))
  return terminals.get(tool)!
}

export class ToolTerminal {
  readonly state = reactive({ running: true, message: '' })
  /** The page shows it wherever it likes. */
  readonly element = document.createElement('div')
  private screen?: Terminal
  private fitting?: FitAddon
  private connection?: WebSocket
  private readonly colourScheme = matchMedia('(prefers-color-scheme: dark)')

  constructor(private readonly tool: string) {
    void this.start()
  }

  /** Adapts the terminal to the size of its element. */
  fit() {
    if (this.element.isConnected) this.fitting?.fit()
  }

  focus() {
    this.screen?.focus()
  }

  /** Forgets a shell that has ended, so that the next one is new. */
  remove() {
    terminals.delete(this.tool)
    this.colourScheme.onchange = null
    this.connection?.close()
    this.screen?.dispose()
  }

  private async start() {
    const [{ Terminal }, { FitAddon }] = await Promise.all([
      import('@xterm/xterm'),
      import('@xterm/addon-fit'),
      import('@xterm/xterm/css/xterm.css'),
      bridgeReady(),
    ])
    const screen = (this.screen = new Terminal({ fontSize: 13, theme: colours(), minimumContrastRatio: 4.5 }))
    this.colourScheme.onchange = () => void (screen.options.theme = colours())
    screen.loadAddon((this.fitting = new FitAddon()))
    this.connect(screen)
  }

  private connect(screen: Terminal) {
    const connection = new WebSocket(`ws://127.0.0.1:${bridge.port}/code-agent/terminal?cli=${this.tool}`)
    this.connection = connection
    connection.binaryType = 'arraybuffer'
    const send = (data: string | Uint8Array) => connection.readyState === WebSocket.OPEN && connection.send(data)
    const resize = () => send(JSON.stringify({ type: 'resize', cols: screen.cols, rows: screen.rows }))

    connection.onopen = () => {
      screen.open(this.element) // not before, because keys would be lost
      this.fit()
      resize()
      screen.focus()
    }
    connection.onmessage = ({ data }) => {
      if (typeof data !== 'string') return screen.write(new Uint8Array(data))
      const { type, message } = JSON.parse(data)
      if (type !== 'error') return
      const { text, advice } = describeError(message)
      this.state.message = `${text} ${advice}`
    }
    connection.onclose = () => (this.state.running = false)

    screen.onResize(resize)
    screen.onData((text) => {
      const keys = new TextEncoder().encode(text)
      for (let start = 0; start < keys.length; start += MAX_MESSAGE) send(keys.subarray(start, start + MAX_MESSAGE))
    })
  }
}

function colours() {
  const colour = (name: string) => getComputedStyle(document.documentElement).getPropertyValue(name).trim()
  return { background: colour('--sunken'), foreground: colour('--text'), cursor: colour('--accent') }
}
