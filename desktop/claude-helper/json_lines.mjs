// Calls onObject for each line of JSON that the stream brings, and skips other lines. (Not with readline: that also
// ends a line at U+2028, which JSON may contain.)
export function readJSONLines(stream, onObject) {
  let pieces = []
  stream.on('data', (chunk) => {
    for (let end; (end = chunk.indexOf('\n')) >= 0; chunk = chunk.subarray(end + 1)) {
      const line = Buffer.concat([...pieces, chunk.subarray(0, end)]).toString()
      pieces = []
      const object = parse(line)
      if (object) onObject(object)
    }
    if (chunk.length) pieces.push(chunk)
  })
}

function parse(line) {
  try {
    const value = JSON.parse(line)
    return typeof value === 'object' ? value : undefined
  } catch {
    return undefined
  }
}
