import { ENDLESS_FRAGMENTS, endlessText } from '#src/chat/render/text/endless-texts.fixture.ts';
import type { BenchRow } from '../run.ts';

const GROWTH = 8;
const SHORT = 20_000;

const [short, long] = [SHORT, SHORT * GROWTH].map((length) =>
  ENDLESS_FRAGMENTS.map((fragment) => endlessText(fragment, length)),
);

export default {
  name: 'read texts that are made to stop the page',
  peer: 'as much in texts of an eighth of the length',
  // It would take seconds if the parser searched the rest of the text again at each character.
  atMost: 4,
  ours: () => long?.forEach((read) => read()),
  theirs() {
    for (let round = 0; round < GROWTH; round++) short?.forEach((read) => read());
  },
} satisfies BenchRow;
