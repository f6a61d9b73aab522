// Regenerates the list of top-level domains from the installed list of public suffixes: node
// scripts/top-level-domains.mjs
import { writeFileSync } from 'node:fs';
import { edgeLength, edgeStart, labelText, rulesRoot } from 'tldts-icann/dist/es6/src/data/trie.js';

const FILE = 'src/chat/render/text/markdown/top-level-domains.ts';

const names = [];
let at = 0;
edgeLength.forEach((length, edge) => {
  if (edge >= edgeStart[rulesRoot] && edge < edgeStart[rulesRoot + 1]) names.push(labelText.slice(at, at + length));
  at += length;
});
// All names of two letters count as top-level domains, so they aren't listed.
const list = names.filter((name) => !/^[a-z]{2}$/.test(name)).sort((a, b) => (a < b ? -1 : 1));
writeFileSync(
  FILE,
  `// Written by scripts/top-level-domains.mjs. All that have more than two letters.
export const TOP_LEVEL_DOMAINS =
  '${list.join(' ')}';
`,
);
