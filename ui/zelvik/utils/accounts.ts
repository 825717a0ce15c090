// The names under which the pages keep what belongs to a user or a workspace. They end in its numbers.

/** The name under which earlier versions kept what belongs to everybody in the workspace. */
export const workspaceOf = (account: string) => account.replace(/:\d+$/, '')

// It may end in a port, but not behind a path: a number there is the workspace's, and the name that of a user.
const address = String.raw`https?://(?:[^/]*|.*/.*(?<!:\d+))`

/** Matches the name, also with the service's address before the numbers, where earlier versions had it. */
export const namePattern = (name: string) => name.replace(/\d+(:\d+)?$/, (numbers) => `(?:${address}:)?${numbers}`)
