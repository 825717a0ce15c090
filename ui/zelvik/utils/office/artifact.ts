// What an assistant asks for when it prepares a file. The bridge has checked the sizes and the file's name.

export interface WordSpec {
  title?: string | null
  sections: { heading?: string | null; paragraphs?: string[] | null; bullets?: string[] | null }[]
}

export type Cell = string | number | boolean | null

export interface SpreadsheetSpec {
  sheets: { name: string; rows: Cell[][] }[]
}

export interface Slide {
  title?: string | null
  body?: string[] | null
  speakerNotes?: string | null
}

export interface PresentationSpec {
  title?: string | null
  slides: Slide[]
}

export type OfficeArtifact = { Name: string; ContentType: string } & (
  | { Kind: 'word'; Spec: WordSpec }
  | { Kind: 'spreadsheet'; Spec: SpreadsheetSpec }
  | { Kind: 'presentation'; Spec: PresentationSpec }
)

const typePrefix = 'application/vnd.openxmlformats-officedocument.'
const kindNames: Record<string, string> = {
  'wordprocessingml.document': 'Word document',
  'spreadsheetml.sheet': 'Excel workbook',
  'presentationml.presentation': 'PowerPoint presentation',
}

/** What a user calls files of this content type; undefined for others. */
export const officeKindOf = (contentType = ''): string | undefined => kindNames[contentType.replace(typePrefix, '')]
