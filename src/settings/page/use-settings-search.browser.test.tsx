import '#src/styles/styles.css';
import { useRef } from 'react';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { SettingsTitleContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { useSettingsSearch } from './use-settings-search.ts';

interface PanesProps {
  readonly query: string;
  readonly sites?: readonly string[];
}

function Panes({ query, sites = [] }: PanesProps) {
  const container = useRef<HTMLDivElement>(null);
  const count = useSettingsSearch(container, query);
  return (
    <div ref={container}>
      <output>{count}</output>
      <div data-settings-group="">
        <SettingsTitleContext value="Privacy">
          <SettingsSection title="Media">
            <SettingsRow label="Proxy" info="The sites see the proxy, not you." />
            {sites.map((site) => (
              <SettingsRow key={site} label={site} />
            ))}
          </SettingsSection>
          <SettingsSection title="Links">
            <SettingsRow label="Clean up" description="Without trackers." />
          </SettingsSection>
        </SettingsTitleContext>
      </div>
    </div>
  );
}

const rows = () => [...document.querySelectorAll('.settings-row')].filter((row) => row.checkVisibility());
const labels = () => rows().map((row) => row.querySelector('.font-medium')?.textContent?.split('The sites')[0]);
const marks = () => [...(CSS.highlights.get('settings-search') ?? [])].map(String);

test.each([
  ['', ['Proxy', 'cat.example', 'Clean up'], '2', []],
  ['  PRIVACY ', ['Proxy', 'cat.example', 'Clean up'], '2', []],
  ['media', ['Proxy', 'cat.example'], '1', ['Media']],
  ['tracker clean', ['Clean up'], '1', ['Clean', 'tracker']],
  ['not you', ['Proxy'], '1', []],
  ['zebra', [], '0', []],
])('useSettingsSearch finds and highlights the rows for "%s"', async (query, found, count, marked) => {
  await render(<Panes query={query} sites={['cat.example']} />);
  expect(labels()).toEqual(found);
  await expect.element(page.getByRole('status')).toHaveTextContent(count);
  expect(marks().filter((mark) => mark !== 'not' && mark !== 'you')).toEqual(marked);
});

test('useSettingsSearch includes rows added later, and removes its highlights with the query', async () => {
  const screen = await render(<Panes query="dog" />);
  expect(labels()).toEqual([]);
  await screen.rerender(<Panes query="dog" sites={['cat.example', 'dog.example']} />);
  await expect.poll(labels).toEqual(['dog.example']);
  await expect.poll(marks).toEqual(['dog']);
  await screen.rerender(<Panes query="" />);
  expect(marks()).toEqual([]);
});
