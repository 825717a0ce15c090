import { DOMParser } from '@xmldom/xmldom'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, test, vi } from 'vitest'
import type { OfficeArtifact } from './artifact'
import { makeOfficeFile } from './officeFile'

vi.stubGlobal('DOMParser', DOMParser)

const strange = 'Größe & <b>Maß</b> 日本語 "x" \u0001\ud800=1+1 https://example.com\n\n second line'

async function partsOf(Kind: string, Spec: object): Promise<Record<string, string>> {
  const file = await makeOfficeFile({ Name: '', ContentType: '', Kind, Spec } as OfficeArtifact)
  return Object.fromEntries(Object.entries(unzipSync(file)).map(([name, part]) => [name, strFromU8(part)]))
}

test('a Word document has real headings and lists', async () => {
  const section = { heading: 'Summary', paragraphs: [strange], bullets: ['One', 'Two'] }
  const parts = await partsOf('word', { title: 'Report', sections: [section, {}, { heading: null }] })
  const text = parts['word/document.xml']!
  expect(text.match(/<w:pStyle w:val="\w+"/g)!.join()).toMatch(/Title.*Heading1.*ListParagraph.*ListParagraph/)
  expect(text.match(/<w:numPr>/g)).toHaveLength(2)
  expect(text).toContain('Größe &amp; &lt;b&gt;Maß&lt;/b&gt; 日本語')
  expect(text).not.toContain('hyperlink')
})

test('a spreadsheet keeps numbers as numbers and texts as texts, below a bold and frozen header', async () => {
  const rows = [
    ['Name', 'Sum'],
    [strange, -5],
    ['a=1', 1e21],
    [null, true],
    ['', 0.5],
  ]
  const names = ['A', "'quoted'", 'History', '😀'.repeat(31)]
  const parts = await partsOf('spreadsheet', { sheets: names.map((name) => ({ name, rows })) })
  const sheet = parts['xl/worksheets/sheet1.xml']!
  expect(sheet).toMatch(/<pane ySplit="1".*state="frozen"/)
  expect(sheet).toMatch(/<c r="B2"[^>]*><v>-5<\/v>/)
  expect(sheet).toMatch(/<c r="A3"[^>]* t="s"/)
  expect(sheet).not.toContain('<f>')
  expect(parts['xl/styles.xml']).toContain('<b/>')
  expect(parts['xl/workbook.xml']!.match(/(?<= name=")[^"]*/g)).toEqual(['A', '’quoted’', 'Sheet 3', 'Sheet 4'])
  await partsOf('spreadsheet', {
    sheets: [
      { name: 'Empty', rows: [] },
      { name: 'Blank', rows: [[], [null]] },
    ],
  })
})

test('a presentation begins with its title, and has bullets and notes', async () => {
  const slides = [{ title: 'First', body: [strange, 'Two'], speakerNotes: 'Say\nthis' }, {}, { title: 'Thanks' }]
  const parts = await partsOf('presentation', { title: 'Plan', slides })
  const slide = parts['ppt/slides/slide2.xml']!
  expect(parts['ppt/slides/slide1.xml']).toContain('Plan')
  expect(slide).toMatch(/type="title"/)
  expect(slide.match(/<a:buChar/g)!.length).toBeGreaterThan(1)
  expect(slide).not.toContain('hlinkClick')
  expect(parts['ppt/notesSlides/notesSlide2.xml']).toContain('Say')
  const repeated = await partsOf('presentation', { title: 'Plan', slides: [{ title: 'Plan' }] })
  expect(repeated['ppt/slides/slide2.xml']).toBeUndefined()
})

test('a file that lacks a text is not handed out', async () => {
  vi.doMock('./word', () => ({ makeFile: async () => zipSync({ 'a.xml': strToU8('<a><t>Found</t></a>') }) }))
  const heading = 'Found\nLost'
  await expect(partsOf('word', { sections: [{ heading }] })).rejects.toThrow('the file lacks the text "Lost"')
  vi.doUnmock('./word')
})
