// The projects that runs were started on, last used first.

export const MAX_PROJECTS = 12

export const withProject = (projects: string[], path: string) =>
  [path, ...projects.filter((each) => each !== path)].slice(0, MAX_PROJECTS)

export const folderName = (path: string) => path.split('/').filter(Boolean).at(-1) ?? path
