// The names under which the pages keep what belongs to a user or a workspace. They end in its numbers.

/** The name under which earlier versions kept what belongs to everybody in the workspace. */
export const workspaceOf = (account: string) => account.replace(/:\d+$/, '')

// One with a path doesn't end in a number: that would be the workspace's.
const address = String.raw`https?://(?:[^/]*|.*/.*(?<!:\d+))`

/** Matches the name, also with the service's address before the numbers, where earlier versions had it. */
export const namePattern = (name: string) => name.replace(/\d+(:\d+)?$/, (numbers) => `(?:${address}:)?${numbers}`)
