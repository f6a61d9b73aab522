import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { settingsOf } from '../config/app-context.fixture.ts';
import { AppContext } from '../config/app-context.ts';
import { type SourceWalk, useMediaSources, useSourceFallback } from './use-source-fallback.ts';

const HASH = 'cd'.repeat(32);

test('useSourceFallback advances to the last source, and restarts for another URL', () => {
  const host = document.createElement('div');
  const root = createRoot(host);
  const settings = settingsOf({ blossomServerMetadata: { servers: ['https://own.example/'], updatedAt: 0 } });
  let walk: SourceWalk | undefined;
  function Picture({ url }: { readonly url: string }) {
    walk = useSourceFallback(useMediaSources(url, ['https://fallback.example/x']).sources);
    return <img alt="" src={walk.src} />;
  }
  const show = (url: string) =>
    act(() =>
      root.render(
        <AppContext value={settings}>
          <Picture url={url} />
        </AppContext>,
      ),
    );
  const hostShown = () => new URL(host.querySelector('img')?.src ?? '').host;

  show(`https://a.example/${HASH}`);
  const seen = [hostShown()];
  while (!walk?.failed && seen.length < 20) {
    act(() => walk?.advance());
    seen.push(hostShown());
  }
  expect(seen.slice(0, 3)).toEqual(['a.example', 'fallback.example', 'own.example']);
  expect(seen.at(-1)).toBe(seen.at(-2));
  act(() => walk?.reset());
  expect([hostShown(), walk?.failed]).toEqual(['a.example', false]);

  act(() => walk?.advance());
  show('https://b.example/other.png');
  expect(hostShown()).toBe('b.example');
  act(() => root.unmount());
});
