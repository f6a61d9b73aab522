import { expect, test } from 'vitest';
import { countLoneEmoji } from './emoji-only.ts';

const KNOWN = new Map([['wave', 'https://pictures.example/wave.png']]);

test.each([
  ['🔥', 1],
  [' 🔥 ❤️\n👋🏽 ', 3],
  ['👩‍👩‍👧🇩🇪1️⃣🏴󠁧󠁢󠁳󠁣󠁴󠁿', 4],
  [':wave::wave: 🔥', 3],
  [':unknown:', 0],
  ['1', 0],
  ['🔥 hot', 0],
  ['🔥'.repeat(10), 10],
  ['🔥'.repeat(11), 0],
  ['', 0],
])('countLoneEmoji("%s") returns %i', (text, count) => expect(countLoneEmoji(text, KNOWN)).toBe(count));
