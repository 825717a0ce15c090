// The pauses of a loop that asks for news: short while something changes, and ever longer while nothing does.

const LONGEST_MS = 60_000
const SHARE = 0.1 // of the time without a change, so that news is never late for those who have waited long

export class Pauses {
  private changedAt = Date.now()
  private woken = false
  private end = () => {}

  changed() {
    this.changedAt = Date.now()
  }

  /** Ends the current pause, or skips the next one. */
  wake() {
    this.changed()
    this.woken = true
    this.end()
  }

  async next(shortest: number) {
    const quiet = Date.now() - this.changedAt
    const pause = Math.max(shortest, Math.min(quiet * SHARE, LONGEST_MS))
    if (!this.woken) {
      await new Promise<void>((resolve) => {
        this.end = resolve
        setTimeout(resolve, pause)
      })
    }
    this.woken = false
  }
}
