import { DOMParser } from '@xmldom/xmldom'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, test, vi } from 'vitest'
import type { OfficeArtifact } from './artifact'
import { makeOfficeFile } from './officeFile'

vi.stubGlobal('DOMParser', DOMParser)

const strange = 'Größe & <b>Maß</b> 日本語 "x" \u0001\ud800=1+1 https://example.com\n\n second line'

type Parts = Record<string, string>

async function partsOf(Kind: string, Spec: object): Promise<Parts> {
  const file = await makeOfficeFile({ Name: '', ContentType: '', Kind, Spec } as OfficeArtifact)
  return Object.fromEntries(Object.entries(unzipSync(file)).map(([name, part]) => [name, strFromU8(part)]))
}

/** The parts to which this one leads. */
const targetsOf = (parts: Parts, name: string) =>
  [...(parts[name.replace(/[^/]*$/, '_rels/$&.rels')] ?? '').matchAll(/Target="([^"]*)/g)].map(([, target]) =>
    new URL(target!, `file:///${name}`).pathname.slice(1),
  )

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
  const names = ['A', "'quoted'", 'History', 'history (1)', '😀'.repeat(31), '😀'.repeat(30), `😀${'b'.repeat(28)}'s`]
  const parts = await partsOf('spreadsheet', { sheets: names.map((name) => ({ name, rows })) })
  const sheet = parts['xl/worksheets/sheet1.xml']!
  expect(sheet).toContain('<pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/>')
  expect(sheet).toMatch(/<c r="B2"[^>]*><v>-5<\/v>/)
  expect(sheet).toMatch(/<c r="A3"[^>]* t="s"/)
  expect(sheet).not.toContain('<f>')
  expect(parts['xl/styles.xml']).toContain('<b/>')
  expect(parts['xl/workbook.xml']!.match(/(?<= name=")[^"]*/g)).toEqual([
    ...['A', '’quoted’', 'History (1)', 'history (1) (1)'],
    ...['😀'.repeat(15), `${'😀'.repeat(13)} (1)`, `😀${'b'.repeat(28)}’`],
  ])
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

const slides = [{ title: 'One', body: ['Two'], speakerNotes: 'Three' }, {}]

test.each([
  ['word', { title: 'Plan', sections: [{ heading: 'One', bullets: ['Two'] }] }],
  [
    'spreadsheet',
    {
      sheets: [
        { name: 'A', rows: [['One']] },
        { name: 'B', rows: [] },
      ],
    },
  ],
  ['presentation', { title: 'Plan', slides }],
])('the file of a %s has all parts that it names, and no folders', async (kind, spec) => {
  const parts = await partsOf(kind, spec)
  const names = Object.keys(parts)
  const declared = parts['[Content_Types].xml']!.match(/(?<=PartName="\/)[^"]*/g)!
  const related = ['', ...names].flatMap((name) => targetsOf(parts, name))
  expect(related.length).toBeGreaterThan(4)
  expect([...declared, ...related].filter((name) => !names.includes(name))).toEqual([])
  expect(names.filter((name) => name.endsWith('/'))).toEqual([])
})

test('the masters of a presentation come before its slides, each with a theme of its own', async () => {
  const parts = await partsOf('presentation', { slides })
  const order = parts['ppt/presentation.xml']!.match(/(?<=<p:)\w+(?=IdLst>)/g)
  expect(order).toEqual(['sldMaster', 'notesMaster', 'sld'])
  for (const [master, theme] of [
    ['ppt/slideMasters/slideMaster1.xml', 'ppt/theme/theme1.xml'],
    ['ppt/notesMasters/notesMaster1.xml', 'ppt/theme/theme2.xml'],
  ] as const) {
    expect(targetsOf(parts, master)).toContain(theme)
    expect(parts['[Content_Types].xml']).toContain(`PartName="/${theme}"`)
  }
})

test('texts are set in the direction of their script, whatever their language', async () => {
  const [arabic, hebrew, english] = ['Zelvik هي أداة (2026)', '1. סיכום', 'See سلام there']
  const directionsOf = (part: string, paragraph: RegExp, mark: string) =>
    part.match(paragraph)!.map((each) => each.includes(mark))

  const word = await partsOf('word', {
    title: arabic,
    sections: [{ heading: hebrew, paragraphs: [english], bullets: [arabic] }],
  })
  expect(directionsOf(word['word/document.xml']!, /<w:p>.*?<\/w:p>/g, '<w:bidi/>')).toEqual([true, true, false, true])

  const tables = [
    [[2026, 'ID', 'اسم', 'مدينة']],
    [
      [null, 2026],
      [hebrew, 5],
    ],
    [[english, arabic]],
    [],
  ]
  const workbook = await partsOf('spreadsheet', { sheets: tables.map((rows, index) => ({ name: `${index}`, rows })) })
  const sheets = tables.map((_, index) => workbook[`xl/worksheets/sheet${index + 1}.xml`]!)
  expect(sheets.map((sheet) => sheet.includes('rightToLeft="1"'))).toEqual([true, true, false, false])
  const styles = workbook['xl/styles.xml']!.match(/<xf .*?<\/xf>/g)!
  const cellsOf = (sheet: string) =>
    [...sheet.matchAll(/<c r="\w+" s="(\d+)"/g)].map(([, style]) => styles[Number(style)])
  expect(sheets.map((sheet) => cellsOf(sheet).map((style) => style!.includes('readingOrder="2"')))).toEqual([
    [false, false, true, true],
    [false, true, false],
    [false, true],
    [],
  ])

  const deck = await partsOf('presentation', {
    slides: [
      { title: arabic, body: [english, hebrew], speakerNotes: `"${hebrew}"` },
      { title: english, speakerNotes: english },
    ],
  })
  const paragraphs = [1, 2].flatMap((number) => [
    deck[`ppt/slides/slide${number}.xml`]!,
    deck[`ppt/notesSlides/notesSlide${number}.xml`]!.replace(/<a:fld.*/, ''),
  ])
  expect(paragraphs.map((part) => directionsOf(part, /<a:p>.*?<a:t>/g, 'rtl="1"'))).toEqual([
    [true, false, true],
    [true],
    [false],
    [false],
  ])
  expect(Object.values(deck).join()).not.toContain('lang="en')
})

test('a file that lacks a text is not handed out', async () => {
  vi.doMock('./word', () => ({ makeFile: async () => zipSync({ 'a.xml': strToU8('<a><t>Found</t></a>') }) }))
  const heading = 'Found\nLost'
  await expect(partsOf('word', { sections: [{ heading }] })).rejects.toThrow('the file lacks the text "Lost"')
  vi.doUnmock('./word')
})
