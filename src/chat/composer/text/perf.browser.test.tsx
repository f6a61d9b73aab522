import { test } from 'vitest';
import { npubEncode } from 'nostr-tools/nip19';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { renderComposer } from './composer.fixture.tsx';

const ANN = 'a1'.repeat(32) as Pubkey;
const ann = `nostr:${npubEncode(ANN)}`;
const fill = (unit: string, n: number) => unit.repeat(Math.ceil(n / unit.length)).slice(0, n);
test.each([
  ['short', 'hello **world** this is a normal message'],
  ['lines plain', fill('lorem ipsum dolor sit amet consectetur adipiscing elit\n', 40_000)],
  ['lines marked', fill('lorem **ipsum** dolor _sit_ amet `code` elit https://example.com\n', 40_000)],
  ['one line', fill('lorem ipsum dolor sit amet consectetur ', 40_000)],
  ['one line marked', fill('lorem **ipsum** dolor _sit_ amet `code` ', 40_000)],
  ['hebrew one line', fill('שלום עולם מה שלומך היום ', 40_000)],
  ['mentions', fill(`hi ${ann} there\n`, 40_000)],
])('%s', async (name, text) => {
  const { field } = await renderComposer({ text, names: { [ANN]: 'Ann' }, formatToolbar: false });
  await document.fonts.ready;
  field.focus();
  const out: Record<string, number> = {};
  for (const [where, at] of [['middle', field.value.length >> 1], ['end', field.value.length]] as const) {
    field.setSelectionRange(at, at);
    await new Promise((r) => requestAnimationFrame(() => setTimeout(r, 50)));
    (globalThis as any).__t = {};
    const times: number[] = [];
    for (let i = 0; i < 25; i++) {
      const s = performance.now();
      document.execCommand('insertText', false, 'a');
      document.body.offsetHeight;
      times.push(performance.now() - s);
      await new Promise((r) => requestAnimationFrame(() => setTimeout(r)));
    }
    times.sort((a, b) => a - b);
    out[where] = +times[12]!.toFixed(1);
    const T=(globalThis as any).__t; console.log(name, where, Object.entries(T).map(([k,v]: any)=>`${k} ${v.sort((a:number,b:number)=>a-b)[v.length>>1].toFixed(2)}x${v.length}`).join(' '));
    out[`${where} max`] = +times[24]!.toFixed(1);
  }
  const plain = document.createElement('textarea');
  plain.className = field.className; plain.rows = 5; plain.style.width = '480px';
  document.body.append(plain); plain.value = field.value; plain.focus(); plain.setSelectionRange(field.value.length >> 1, field.value.length >> 1);
  const times: number[] = [];
  for (let i = 0; i < 15; i++) {
    const s = performance.now();
    document.execCommand('insertText', false, 'a');
    plain.offsetHeight; void plain.scrollHeight;
    times.push(performance.now() - s);
  }
  plain.remove();
  times.sort((a, b) => a - b);
  console.log(name, JSON.stringify(out), 'plain', times[7]!.toFixed(1), 'pieces', document.querySelectorAll('.rt-piece').length);
});
