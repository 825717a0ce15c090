// ./test --real lets LibreOffice open a file of each kind, with the largest sizes that the bridge takes.

import { DOMParser } from '@xmldom/xmldom'
import { strFromU8, unzipSync } from 'fflate'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { OfficeArtifact } from './artifact'
import { makeOfficeFile } from './officeFile'

vi.stubGlobal('DOMParser', DOMParser)

const times = <T>(count: number, make: (index: number) => T) => Array.from({ length: count }, (_, index) => make(index))
const text = (length: number, index: number) => `Nr. ${index} für 東京: `.padEnd(length, 'größer ')

const cases: [Kind: string, from: string, to: string, Spec: object][] = [
  [
    ...(['word', 'docx', 'odt'] as const),
    {
      title: text(300, 0),
      sections: times(100, (index) => ({
        heading: text(300, index),
        paragraphs: [text(1800, index)],
        bullets: times(10, (item) => text(180, item)),
      })),
    },
  ],
  [
    ...(['spreadsheet', 'xlsx', 'ods'] as const),
    {
      sheets: [
        { name: 'Größen 東京', rows: times(5000, (row) => [text(30, row), row, row / 2, true, null]) },
        { name: 'Wide', rows: times(100, () => times(100, (column) => column)) },
        ...times(18, (index) => ({ name: `Sheet ${index}`, rows: [[text(5000, index)]] })),
      ],
    },
  ],
  [
    ...(['presentation', 'pptx', 'odp'] as const),
    {
      title: text(300, 0),
      slides: times(100, (index) => ({
        title: text(300, index),
        body: times(8, (item) => text(87, item)),
        speakerNotes: text(3000, index),
      })),
    },
  ],
]

test.runIf(process.env.ZELVIK_TEST_LIBREOFFICE).each(cases)(
  'LibreOffice opens a %s',
  async (Kind, from, to, Spec) => {
    const size = JSON.stringify(Spec).length
    expect(size).toBeGreaterThan(350_000)
    expect(Buffer.byteLength(JSON.stringify(Spec))).toBeLessThan(524_288)
    const folder = mkdtempSync(join(tmpdir(), 'zelvik-office-'))
    try {
      const file = await makeOfficeFile({ Name: '', ContentType: '', Kind, Spec } as OfficeArtifact)
      writeFileSync(join(folder, `file.${from}`), file)
      const profile = `-env:UserInstallation=file://${folder}/profile`
      execFileSync('soffice', [profile, '--headless', '--convert-to', to, '--outdir', folder, `file.${from}`], {
        cwd: folder,
        stdio: 'ignore',
        timeout: 300_000,
      })
      const converted = unzipSync(readFileSync(join(folder, `file.${to}`)))
      const content = strFromU8(converted['content.xml']!)
      for (const index of [0, 17, 99]) expect(content).toContain(`Nr. ${index} für 東京: größer`)
      // Lines of a fixed height overlap in a long title.
      expect(strFromU8(converted['styles.xml']!)).not.toMatch(/line-height="[\d.]+[a-z]/)
    } finally {
      rmSync(folder, { recursive: true })
    }
  },
  400_000,
)
