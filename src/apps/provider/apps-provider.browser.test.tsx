import '#src/styles/styles.css';
import { useContext } from 'react';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppsContext } from '#src/chat/timeline/room/apps-context.ts';
import { AppsProvider } from './apps-provider.tsx';

vi.mock('./app-stage.tsx', () => ({ AppStage: () => null }));

const CONVERSATIONS = ['Ana', 'Bo'];

/** The buttons for apps in two conversations. */
function Cards() {
  const { activeApp, launchApp } = useContext(AppsContext)!;
  const launch = (conversation: string, url: string) =>
    launchApp({ kind: 'dm', conversation }, { type: 'webxdc', name: url, url }, `${url} with ${conversation}`);
  return (
    <>
      <output>{activeApp?.sessionId ?? 'nothing'}</output>
      {CONVERSATIONS.map((conversation) =>
        ['chess', 'list'].map((url) => (
          <button key={url + conversation} type="button" onClick={() => launch(conversation, url)}>
            {url} with {conversation}
          </button>
        )),
      )}
    </>
  );
}

test('launchApp asks once per conversation, and the running app stays open until the user agrees', async () => {
  await render(
    <AppsProvider>
      <Cards />
    </AppsProvider>,
  );
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const running = () => document.querySelector('output')?.textContent;
  await press('chess with Ana');
  await press('Start');
  await expect.poll(running).toBe('chess with Ana');
  await press('list with Ana');
  await expect.poll(running).toBe('list with Ana');
  await press('chess with Bo');
  await press('Cancel');
  expect(running()).toBe('list with Ana');
  await press('chess with Bo');
  await press('Start');
  await expect.poll(running).toBe('chess with Bo');
});
