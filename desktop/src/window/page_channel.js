// Gives the page `window.zelvik`: the shell's commands and events.
{
  const PIECE = 4 << 20

  const calls = new Map()
  const listeners = new Map()
  // Answers to the page that stood here before are not for this one.
  const page = Math.random()
  let lastCall = 0

  const settle = (id, good, text) => {
    const call = calls.get(id)
    calls.delete(id)
    if (good) call?.resolve(JSON.parse(text))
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
      shell.answered.connect(settle)
      shell.happened.connect(deliver)
      resolve(shell)
    })
  })

  // A file as a list of numbers takes four times its size, and the way to the shell several times as long.
  function packBytes(list) {
    if (!Array.isArray(list) && !(list instanceof Uint8Array)) return list
    const bytes = Uint8Array.from(list)
    for (let i = 0; i < bytes.length; i++) {
      if (bytes[i] !== list[i]) return list // for the shell to refuse
    }
    const step = 3 << 12 // whole groups of three bytes, and no more than a function takes as arguments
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
    const answer = new Promise((resolve, reject) => calls.set(id, { resolve, reject }))
    let begin = 0
    do {
      let end = begin + PIECE
      if (/[\uD800-\uDBFF]/.test(text.charAt(end - 1))) end-- // both halves of a character travel together
      shell.call(id, command, text.slice(begin, end), end >= text.length)
      begin = end
    } while (begin < text.length)
    return answer
  }

  function listen(event, handler) {
    const listener = (happening) => handler(happening) // the same handler may listen twice
    if (!listeners.has(event)) listeners.set(event, new Set())
    listeners.get(event).add(listener)
    return () => void listeners.get(event).delete(listener)
  }

  window.zelvik = Object.freeze({ invoke, listen })
}

// The engine's own fetch() refuses the scheme that these pages come from; its XMLHttpRequest doesn't.
if (location.protocol === 'zelvik-app:') {
  const fetchElsewhere = window.fetch

  window.fetch = async (resource, options) => {
    const asked = resource instanceof Request ? resource : undefined
    const url = new URL(asked?.url ?? resource, document.baseURI)
    const method = options?.method ?? asked?.method ?? 'GET'
    if (url.protocol !== location.protocol || method.toUpperCase() !== 'GET') return fetchElsewhere(resource, options)

    return new Promise((resolve, reject) => {
      const request = new XMLHttpRequest()
      request.open('GET', url)
      request.responseType = 'arraybuffer'
      request.onload = () => {
        const type = request.getResponseHeader('Content-Type')
        resolve(new Response(request.response, { headers: type ? { 'Content-Type': type } : {} }))
      }
      request.onerror = () => reject(new TypeError('Failed to fetch'))
      const signal = options?.signal ?? asked?.signal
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
