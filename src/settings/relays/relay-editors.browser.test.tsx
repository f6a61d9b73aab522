import '#src/styles/styles.css';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { useState, type ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { RelayListEditor } from '#src/shell/ui/relays/relay-list-editor.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { BlossomServerListEditor } from './blossom-server-list-editor.tsx';
import { usePublishedList } from './use-published-list.ts';

vi.mock(import('#src/shell/ui/toasts/toast.ts'), { spy: true });
beforeEach(() => void vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response(null, { status: 404 })));
afterEach(() => vi.restoreAllMocks());

const show = (editor: ReactNode) =>
  render(<QueryClientProvider client={new QueryClient()}>{editor}</QueryClientProvider>);
const lastToast = () => vi.mocked(toast).mock.lastCall?.[0].title;

async function add(field: string, text: string): Promise<void> {
  await page.getByRole('textbox', { name: field }).fill(text);
  await userEvent.keyboard('{Enter}');
}

test('a relay is added once, with a normalised URL, until the list has reached its maximum', async () => {
  let relays: readonly string[] = ['wss://one.example'];
  function Editor() {
    const [list, setList] = useState(relays);
    relays = list;
    return <RelayListEditor relays={list} onChange={setList} min={1} max={3} maxText="Three are enough." />;
  }
  await show(<Editor />);
  await expect.element(page.getByRole('button', { name: 'Remove wss://one.example' })).toBeDisabled();
  await add('Add relay', 'https://two.example');
  expect(lastToast()).toBe('Invalid relay URL');
  await add('Add relay', 'WSS://One.example/');
  expect(lastToast()).toBe('Already in the list');
  await expect.element(page.getByRole('textbox')).toHaveValue('WSS://One.example/');
  await add('Add relay', 'two.example');
  await add('Add relay', 'localhost:7777');
  expect(relays).toEqual(['wss://one.example', 'wss://two.example', 'ws://localhost:7777']);
  await expect.element(page.getByText('Three are enough.')).toBeVisible();
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument();
});

test('any media server can be made the primary one', async () => {
  let servers: readonly string[] = ['https://one.example/', 'https://two.example/'];
  function Editor() {
    const [list, setList] = useState(servers);
    servers = list;
    return (
      <BlossomServerListEditor
        servers={list}
        onChange={setList}
        onReset={() => {}}
        primary={list[0]}
        areDefaults={false}
      />
    );
  }
  await show(<Editor />);
  await add('Add media server', 'three.example?x=1');
  await add('Add media server', 'https://three.example');
  expect(lastToast()).toBe('Already in the list');
  await page.getByRole('button', { name: 'Make https://three.example/ primary' }).click();
  expect(servers).toEqual(['https://three.example/', 'https://one.example/', 'https://two.example/']);
});

test('usePublishedList shows the latest change despite older editions, and reports a failed publish', async () => {
  const publishing = [Promise.withResolvers<string[]>(), Promise.withResolvers<string[]>()];
  let next = 0;
  let store: (urls: readonly string[]) => void = () => {};
  function List() {
    const [stored, save] = useState<readonly string[]>([]);
    store = save;
    const [shown, change] = usePublishedList(stored, save, () => publishing[next++]!.promise);
    return <button onClick={() => change([...shown, 'x'])}>{`${shown.length} entries`}</button>;
  }
  await show(<List />);
  const list = page.getByRole('button');
  await list.click();
  await list.click();
  store(['x']);
  publishing[0]!.resolve(['x']);
  await expect.element(list).toHaveTextContent('2 entries');
  publishing[1]!.reject(new Error('No relay'));
  await vi.waitFor(() =>
    expect(toast).toHaveBeenLastCalledWith(
      expect.objectContaining({ variant: 'destructive', description: 'No relay' }),
    ),
  );
  await expect.element(list).toHaveTextContent('2 entries');
});
