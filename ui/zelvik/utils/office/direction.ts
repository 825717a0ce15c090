// Some scripts, such as Arabic and Hebrew, are written from right to left.

/** Whether most words are in such a script. The first one doesn't decide: a sentence may begin with a foreign name. */
export function isRightToLeft(text: string): boolean {
  const words = text.match(/[\p{L}\p{M}]+/gu) ?? []
  return 2 * words.filter((word) => /^[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/.test(word)).length > words.length
}
