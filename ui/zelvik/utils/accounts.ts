// The names under which the pages keep what belongs to a user or a workspace. They end in its numbers.

/** The name under which earlier versions kept what belongs to everybody in the workspace. */
export const workspaceOf = (account: string) => account.replace(/:\d+$/, '')

// Earlier versions had the service's address before the numbers:
//   https://wiki.example/api:3:7   of user 7 in workspace 3
//   https://wiki.example/api:3     of everybody in workspace 3
//   http://localhost:8080:3        the same, where the address ends in a port
// An address with a path doesn't end in a number, or the first of these would also be found for workspace 7.
const address = String.raw`https?://(?:[^/]*|.*/.*(?<!:\d+))`

/** Matches the name, with or without such an address. */
export const namePattern = (name: string) => name.replace(/\d+(:\d+)?$/, (numbers) => `(?:${address}:)?${numbers}`)
