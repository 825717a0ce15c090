// Which of the running runs are followed on an event stream. When there are more runs than streams, they take turns.

/**
 * `lastFollowed` has the time at which each run was followed last. The shown run comes first, unless there is only one
 * stream: then the others would never be looked at.
 */
export function chooseStreams(
  running: string[],
  shown: string,
  streams: number,
  lastFollowed: ReadonlyMap<string, number>,
): string[] {
  const rank = (key: string) => (key === shown && streams > 1 ? -1 : (lastFollowed.get(key) ?? 0))
  return [...running].sort((a, b) => rank(a) - rank(b)).slice(0, streams)
}
