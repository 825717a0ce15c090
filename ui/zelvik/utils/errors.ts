// Turns error messages of the shell, the bridge and the service into text for the user, with advice on what to do next.

export interface UserError {
  text: string
  advice: string
  /** The original error message. */
  detail?: string
}

export const signInRejectedPattern = /unauthorised|HTTP 401/
export const diskFullPattern = /no space left on device|disk is full/i
export const damagedDatabasePattern = /file is not a database|disk image is malformed|malformed database schema/
export const unwritableDatabasePattern = /readonly database|unable to open database/
const database = 'cache.db (in AppData/Local/Zelvik/data of your home folder)'
export const noOriginPattern = /no origin remote/

export const knownErrors: [RegExp, text: string, advice: string][] = [
  [
    /write tools disabled/,
    'Writing is switched off on this computer.',
    'To switch it on, quit Zelvik, set "write_enabled": true in config.json (in AppData/Roaming/Zelvik of your home folder) and start Zelvik again.',
  ],
  [/no access token|not signed in/, 'You are not signed in.', 'Sign in on the Start page.'],
  [
    signInRejectedPattern,
    'The service refused your sign-in.',
    'Sign in on the Start page with a new token or a new link.',
  ],
  [diskFullPattern, 'The disk is full.', 'Free some space, then try again.'],
  [
    damagedDatabasePattern,
    "Zelvik's database is damaged.",
    `Quit Zelvik and move the file ${database} to another folder. When Zelvik starts again, it makes a new one and fetches your documents again. What was said in chats is only in the old file.`,
  ],
  [
    /database is locked/,
    "Another program keeps Zelvik's database locked.",
    `Close whatever else has opened the file ${database}, then try again.`,
  ],
  [
    unwritableDatabasePattern,
    "Zelvik can't write to its database.",
    `Make sure that the file ${database} and its folder belong to you and are not write-protected, then quit Zelvik and start it again.`,
  ],
  [
    /^Could not save the /,
    'The file could not be saved.',
    'Save it in another folder, or free some space on the disk.',
  ],
  [
    /^The selected file must use the /,
    'The file could not be saved under this name.',
    'Add the ending, such as .docx, to the name.',
  ],
  [/^the disk has too little space/, 'There is not enough space on the disk.', 'Free some space, then try again.'],
  [/^sha mismatch/, 'The download was damaged and has been deleted.', 'Try again to download it from the start.'],
  [
    /^could not pull the sandbox image/,
    'The sandbox image could not be downloaded.',
    "Build it on this computer: run scripts/sandbox-image in the folder with Zelvik's source code, then check again.",
  ],
  [/^docker is not available/, 'No container engine is running.', 'Start Docker or Podman, then check again.'],
  [
    /^(fetch (https?:|manifest)|manifest |parse manifest)/,
    'The catalogue of models cannot be loaded.',
    'Check the connection, then try again. Installed models keep working.',
  ],
  [
    /^(download |read body: |the download was interrupted)/,
    'The download failed.',
    'Check the connection, then try again. What has been downloaded is kept.',
  ],
  [
    /^import: (model file must|stat |.* is a directory)/,
    'This file cannot be imported.',
    'Choose an existing file whose name ends in .gguf.',
  ],
  [
    /missing the transcription engine/,
    'The program whisper-server was not found.',
    'The Models page says where to get it.',
  ],
  [
    /^start whisper-server/,
    'The speech model could not be loaded.',
    'Try again. If it happens again, delete the model on the Models page and download it again.',
  ],
  [
    /transcription session is already active/,
    'An earlier recording is still being transcribed.',
    'Wait until its text is complete, then try again.',
  ],
  [
    /^(audio stream (open failed|could not start)|audio device did not start|microphone not found|no .* available)/,
    'The recording could not start.',
    'Check that the device is connected and that no other program holds it, then try again.',
  ],
  [
    /^audio upload failed/,
    'The recording stopped, because the bridge does not take its sound any more.',
    'The transcript so far is kept. Start the recording again and add to it.',
  ],
  [
    /^audio stream/,
    'The recording stopped unexpectedly.',
    'The transcript so far is kept. Check that your devices are connected, then start the recording again and add to it.',
  ],
  [
    /x-terminal-emulator/,
    'Zelvik found no program that shows a terminal window.',
    'Sign in with the terminal on the Code page, then choose "Check again".',
  ],
  [
    /^open diagnostics folder/,
    'This folder could not be opened.',
    'It is AppData/Local/Zelvik/data/logs in your home folder.',
  ],
  [/CLI not found on PATH/, 'The coding tool was not found.', 'Install it on the Assistants page.'],
  [/^install .*: /, 'The tool could not be installed.', 'See below what the installer said, then try again.'],
  [
    /top-level folder$/,
    'This folder is not the top of a git project.',
    'Choose the folder that has the folder ".git" in it.',
  ],
  [/^workspace (not found|is not a directory)/, 'This folder is not there any more.', 'Choose another one.'],
  [
    /ambiguous argument 'HEAD'|read workspace HEAD/,
    'This project has no commits yet.',
    'Commit its files, then try again.',
  ],
  [
    /workspace path .* is not a regular file/,
    'Another git repository lies in this project, and git does not track it.',
    'Add its folder, which the details name, to the file .gitignore, then try again.',
  ],
  [
    /changed its isolated worktree to protected branch/,
    'The coding tool has switched to a branch that it must not change.',
    'If it does so again, tell it in the task to stay on its own branch.',
  ],
  [/detached HEAD;/, 'No branch is checked out in this project.', 'Check one out, then choose the project again.'],
  [
    /^enter a valid git URL/,
    'This is not the address of a git repository.',
    'It begins with https://, ssh:// or git@, as the page of the repository shows it.',
  ],
  [
    /^(git (clone|fetch|checkout|pull)|repository )/,
    'The repository could not be fetched.',
    'Check the address and the connection. Git has to be able to sign in there without asking.',
  ],
  [
    /^git push failed/,
    'The branch could not be pushed.',
    'The details say why. Git has to be able to sign in there without asking.',
  ],
  [
    / is not ready: /,
    'The assistant that was chosen is not ready.',
    'Choose another planner, or see on the Assistants page what is missing.',
  ],
  [
    /no ready lifecycle runtime/,
    'None of the assistants that may do this is ready.',
    'Choose another planner, or see on the Assistants page which ones are ready.',
  ],
  [
    /^this run has used up its requests/,
    'This run has used up its requests to the model.',
    'To go on, choose "Follow up", or "Resume" for a build.',
  ],
  [
    /lifecycle runtime changed the workspace/,
    'Files in the project changed while the planner was reading it.',
    'Its answer may not fit them any more. Try again when nothing is being saved there.',
  ],
  [/^lifecycle profile target is incomplete/, 'You are not signed in.', 'Sign in on the Start page.'],
  [/^the run's worktree is no longer available/, "This build's folder is gone.", 'Start a new build.'],
  [/^run is already in progress/, 'This build is running already.', ''],
  [
    /^the sandbox is already running/,
    'The sandbox is busy with other runs.',
    'Wait until one of them has ended, or stop one.',
  ],
  [
    /^AI runtime resource not found/,
    'The bridge does not know this conversation or its provider any more.',
    'Choose another provider, or begin a new conversation.',
  ],
  [/^no pending request/, 'This request is no longer open.', 'It was answered elsewhere, or the tool has gone on.'],
  [/^Bridge authentication is required/, 'You are not signed in.', 'Sign in on the Start page.'],
  [
    /^(Claude|Cursor|OpenCode|Provider) authentication is required/,
    'The assistant is signed out.',
    'Sign in to it on the Assistants page, then try again.',
  ],
  [/ is temporarily rate limited/, 'The assistant has reached a limit.', 'Try again later, or choose another one.'],
  [
    / is temporarily overloaded/,
    'The assistant is overloaded at the moment.',
    'Try again in a few minutes, or choose another one.',
  ],
  [
    /^reconnect to Zelvik|^offline AI authorization/,
    'The Zelvik service has to authorise this.',
    'Check the connection and try again. Full access always needs a connection.',
  ],
  [
    /invalid desktop AI authorization grant/,
    "The service's authorisation isn't valid on this computer.",
    'Set the date and time of this computer right, then try again.',
  ],
  [/HTTP 403/, 'Your account may not do this.', 'Ask whoever manages your workspace.'],
  [
    /^ask for updates/,
    'The update service cannot be reached.',
    'Check the connection, or try again later. Everything else works without it.',
  ],
  [/HTTP 5\d\d/, 'The Zelvik service has a problem.', 'Try again in a moment.'],
  [
    /^append to doc .*HTTP 404/,
    'This document is no longer in your workspace.',
    'You see the copy on this computer. To keep your text, put it into a new document.',
  ],
  [
    /not found in local cache/,
    'This document is not on this computer yet.',
    'Choose "Sync now" on the Start page, then open it again.',
  ],
  [
    /resolve host|connect to server|connection refused|connection reset|empty reply|timed out|timeout|unreachable/i,
    'The Zelvik service cannot be reached.',
    'Check the connection and the service address. Documents on this computer stay readable.',
  ],
  [
    /^fetch (docs|spaces): .*certificate/,
    'The certificate of this service is not trusted.',
    'Check the service address. If it is right, ask whoever runs the service.',
  ],
  [
    /^fetch (docs|spaces): |^parse create response/,
    'The answer did not come from a Zelvik service.',
    'Check the service address, and whether this network wants you to sign in to it first.',
  ],
  [/lifecycle/, 'The planner could not answer.', 'Try again, or choose another planner.'],
  [
    /went away before it answered/,
    'The bridge stopped while it was working on this.',
    'It starts again by itself. Look whether your change has arrived before you repeat it.',
  ],
]

const pageNames: Record<string, string> = { '/': 'Start', '/assistants': 'Assistants', '/models': 'Models' }

/** Advice that leads to a page doesn't name it there. */
export function adviceOn(path: string, advice: string): string {
  const name = pageNames[path]
  return name ? advice.replace(new RegExp(` (on|from) the ${name} page`), '') : advice
}

export const toSentence = (text: string) =>
  text.charAt(0).toUpperCase() + text.slice(1) + (/[.!?]$/.test(text) ? '' : '.')

/** Undefined for a message that this file doesn't know. */
export function knownError(detail: string): UserError | undefined {
  const match = knownErrors.find(([pattern]) => pattern.test(detail))
  return match && { text: match[1], advice: match[2], detail }
}

export function describeError(reason: unknown): UserError {
  const detail = (reason instanceof Error ? reason.message : String(reason)).trim()
  const known = knownError(detail)
  if (known) return known
  // A message of several sentences already contains its own advice.
  if (/[.!?] /.test(detail)) return { text: toSentence(detail), advice: '' }
  return {
    text: toSentence(detail),
    advice: 'Try again. If it happens again, open the diagnostics folder from the Start page.',
  }
}
