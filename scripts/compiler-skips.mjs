// Lists the components and hooks that the React compiler skips, so that they render whenever their parent does: node
// scripts/compiler-skips.mjs [folder]
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { transformSync } from 'oxc-transform-react';

const REPORT = { reportDiagnostics: true, reportCompilationOutcomes: true };

const folder = process.argv[2] ?? 'src';
let compiled = 0;
let skipped = 0;

// Sorted, so that the lists of two runs can be compared line by line.
for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()) {
  if (!/\.tsx?$/.test(name) || /\.(test|fixture)\.tsx?$/.test(name)) continue;
  const file = join(folder, name);
  const source = readFileSync(file, 'utf8');
  const { compilationOutcomes = [], errors } = transformSync(file, source, { reactCompiler: REPORT });
  // Any outcome other than 'compiled' counts as skipped, so the total printed at the end is the
  // number of reported outcomes.
  for (const { kind, start, end, reason } of compilationOutcomes) {
    if (kind === 'compiled') {
      compiled += 1;
      continue;
    }
    skipped += 1;
    const line = source.slice(0, start).split('\n').length;
    // For an outcome without a reason, the first diagnostic with a label wholly inside the
    // function, from `start` to `end`, supplies the text.
    const found = errors.find(({ labels }) => labels.some((label) => label.start >= start && label.end <= end));
    const why = reason ?? found?.message ?? '';
    console.log(`${file}:${line} ${source.slice(start, end).split('\n', 1)[0]}\n    ${kind}: ${why.split('\n', 1)[0]}`);
  }
}
console.log(`${skipped} of ${skipped + compiled} components and hooks are not compiled.`);
