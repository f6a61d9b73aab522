import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { describeMiniApp } from './describe-mini-app.ts';

const archive = (manifest: string) => zipSync({ 'index.html': strToU8('<p>'), 'manifest.toml': strToU8(manifest) });

test.each([
  ['the name in the manifest', archive('name = "Sky map"\nsource_code_url = "x"'), 'Sky map'],
  ['no name if the manifest is invalid', archive('name = '), undefined],
  ['no name if the manifest is too large', archive(`name = "x"\n#${'a'.repeat(70_000)}`), undefined],
  ['no name if the file is no archive', strToU8('text'), undefined],
])('describeMiniApp returns %s', async (_, bytes, name) => {
  const file = new File([bytes], 'map.xdc');
  const [one, two] = [await describeMiniApp(file, 'ab'), await describeMiniApp(file, 'ab')];
  expect([one['m'], one['summary']]).toEqual(['application/vnd.webxdc+zip', name]);
  expect(one['webxdc']).toMatch(/^[A-Z2-7]{52}$/);
  expect(one['webxdc']).not.toBe(two['webxdc']);
});
