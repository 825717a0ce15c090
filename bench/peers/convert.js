// Converts a file with the usual Node.js library and prints the time in milliseconds and the peak memory in kilobytes.
import { readFileSync } from 'node:fs'
import { marked } from 'marked'
import TurndownService from 'turndown'

// The texts of a TipTap tree.
function flatten(node, texts = []) {
  if (node.text) texts.push(node.text)
  for (const child of node.content ?? []) flatten(child, texts)
  return texts
}

const conversions = {
  body: (text) => flatten(JSON.parse(text)).join(' '),
  markdown: (text) => JSON.stringify(marked.lexer(text)),
  page: (text) => new TurndownService().turndown(text),
}

// In kilobytes.
const memory = (figure) => Number(readFileSync('/proc/self/status', 'utf8').match(figure + ':\\s+(\\d+)')[1])

const [, , kind, file] = process.argv
const before = memory('VmRSS')
const text = readFileSync(file, 'utf8')
const start = performance.now()
const converted = conversions[kind](text)
const milliseconds = performance.now() - start
console.log(milliseconds, memory('VmHWM') - before, converted.length)
