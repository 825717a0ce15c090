// Defines `window.zelvik`: the shell's commands and events.
{
  const CHUNK_SIZE = 4 << 20

  const calls = new Map()
  const listeners = new Map()
  // Part of every call ID, so that responses for the previous page in this window are ignored.
  const page = Math.random()
  let lastCall = 0

  const settle = (id, ok, text) => {
    const call = calls.get(id)
    calls.delete(id)
    if (ok) call?.resolve(JSON.parse(text))
    else call?.reject(text)
  }

  const deliver = (event, payload) => {
    for (const listener of [...(listeners.get(event) ?? [])]) {
      try {
        listener({ event, payload: JSON.parse(payload) })
      } catch (error) {
        reportError(error)
      }
    }
  }

  const ready = new Promise((resolve) => {
    new QWebChannel(qt.webChannelTransport, ({ objects: { shell } }) => {
      shell.call_finished.connect(settle)
      shell.event_emitted.connect(deliver)
      resolve(shell)
    })
  })

  // As a JSON array, binary data would be four times as large and several times slower to transfer.
  function packBytes(list) {
    if (!Array.isArray(list) && !(list instanceof Uint8Array)) return list
    const bytes = Uint8Array.from(list)
    for (let i = 0; i < bytes.length; i++) {
      if (bytes[i] !== list[i]) return list // not a byte: let the shell reject it
    }
    const step = 3 << 12 // a multiple of 3, and below the limit on function arguments
    let base64 = ''
    for (let begin = 0; begin < bytes.length; begin += step)
      base64 += btoa(String.fromCharCode.apply(null, bytes.subarray(begin, begin + step)))
    return { base64 }
  }

  async function invoke(command, args = {}) {
    const isBytes = args instanceof ArrayBuffer || ArrayBuffer.isView(args)
    const text = isBytes ? '' : JSON.stringify(args?.bytes ? { ...args, bytes: packBytes(args.bytes) } : args)
    const shell = await ready
    const id = `${page}:${++lastCall}`
    const result = new Promise((resolve, reject) => calls.set(id, { resolve, reject }))
    let begin = 0
    do {
      let end = begin + CHUNK_SIZE
      if (/[\uD800-\uDBFF]/.test(text.charAt(end - 1))) end-- // don't split a surrogate pair
      shell.call(id, command, text.slice(begin, end), end >= text.length)
      begin = end
    } while (begin < text.length)
    return result
  }

  function listen(event, handler) {
    const listener = (received) => handler(received) // the same handler may listen twice
    if (!listeners.has(event)) listeners.set(event, new Set())
    listeners.get(event).add(listener)
    return () => void listeners.get(event).delete(listener)
  }

  window.zelvik = Object.freeze({ invoke, listen })
}

// The engine's fetch() rejects the app scheme, but XMLHttpRequest supports it.
if (location.protocol === 'zelvik-app:') {
  const nativeFetch = window.fetch

  window.fetch = async (resource, options) => {
    const original = resource instanceof Request ? resource : undefined
    const url = new URL(original?.url ?? resource, document.baseURI)
    const method = options?.method ?? original?.method ?? 'GET'
    if (url.protocol !== location.protocol || method.toUpperCase() !== 'GET') return nativeFetch(resource, options)

    return new Promise((resolve, reject) => {
      const request = new XMLHttpRequest()
      request.open('GET', url)
      request.responseType = 'arraybuffer'
      request.onload = () => {
        const type = request.getResponseHeader('Content-Type')
        resolve(new Response(request.response, { headers: type ? { 'Content-Type': type } : {} }))
      }
      request.onerror = () => reject(new TypeError('Failed to fetch'))
      const signal = options?.signal ?? original?.signal
      const abort = () => {
        request.abort()
        reject(signal.reason)
      }
      if (signal?.aborted) return abort()
      signal?.addEventListener('abort', abort)
      request.send()
    })
  }
}
