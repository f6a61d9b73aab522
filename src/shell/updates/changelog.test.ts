import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { version } from '../../../package.json' with { type: 'json' };
import { parseChangelog, truncateAtWord } from './changelog.ts';

test('parseChangelog reads versions, dates, summaries and sections', () => {
  const text = `# Changelog
Nobody reads this.
## [2.0] - 2026-11-15
One line,
and another.

### Added
- Calls -- with pictures, 9--17
  and more
### Fixed
- Sleep
## 1.9 without a date
## [1.8] -  2026-10-01
- Alone
`;
  expect(parseChangelog(text)).toEqual([
    {
      version: '2.0',
      date: '2026-11-15',
      summary: 'One line, and another.',
      sections: [
        { category: 'Added', items: ['Calls — with pictures,\u00A09–17', 'and\u00A0more'] },
        { category: 'Fixed', items: ['Sleep'] },
      ],
    },
    { version: '1.8', date: '2026-10-01', sections: [{ category: 'Changed', items: ['Alone'] }] },
  ]);
});

test.each([
  ['short', 'short'],
  [`${'a'.repeat(50)} ${'b'.repeat(49)}`, `${'a'.repeat(50)}…`],
  [`${'a'.repeat(20)} ${'b'.repeat(79)}`, `${'a'.repeat(20)} ${'b'.repeat(39)}…`],
])('truncateAtWord turns %s into %s', (text, cut) => expect(truncateAtWord(text, 60)).toBe(cut));

test.each(['CHANGELOG.md', 'CHANGELOG.ru.md'])(
  '%s starts with the current version, whose summary has at most 60 characters',
  (file) => {
    const [newest] = parseChangelog(readFileSync(`public/${file}`, 'utf8'));
    expect(newest?.version).toBe(version);
    expect(truncateAtWord(newest?.summary ?? '', 60)).toBe(newest?.summary);
  },
);
