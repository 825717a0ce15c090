// Estimates how much room a text takes, because a file is laid out before any program has its fonts.

export const linesOf = (text: string) => text.split(/\r\n|\r|\n/)

const wideCharacters = /[\u1100-\u115f\u2e80-\ufe6f\uff01-\uff60]/g

/** In characters of ordinary width. East Asian ones take two. */
export const widthOf = (line: string) => line.length + (line.match(wideCharacters)?.length ?? 0)

/** The number of lines when it is wrapped at this width. */
export const wrappedLines = (text: string, width: number) =>
  linesOf(text).reduce((sum, line) => sum + Math.max(1, Math.ceil(widthOf(line) / width)), 0)
