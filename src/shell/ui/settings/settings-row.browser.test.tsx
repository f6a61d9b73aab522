import '#src/styles/styles.css';
import { UserX } from 'lucide-react';
import { afterEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { SettingsRow } from './settings-row.tsx';
import { SettingsSection } from './settings-section.tsx';

afterEach(() => document.documentElement.style.removeProperty('--font-scale'));

test.each([
  ['that can be pressed', 'Blocked people', 'None', () => {}],
  ['with a value of its own', 'Used on this device', '1.4 MB', undefined],
])('a row %s keeps its words and its value whole in large text on a small screen', async (_, label, value, onClick) => {
  document.documentElement.style.setProperty('--font-scale', '1.5');
  await render(
    <div style={{ width: 270 }}>
      <SettingsSection>
        <SettingsRow icon={<UserX />} label={label} value={value} {...(onClick && { onClick })} />
      </SettingsSection>
    </div>,
  );
  const valueBox = page.getByText(value).element();
  const labelBox = page.getByText(label).element();
  expect(valueBox.scrollWidth).toBeLessThanOrEqual(valueBox.clientWidth);
  expect(labelBox.getBoundingClientRect().right).toBeLessThanOrEqual(valueBox.getBoundingClientRect().left);
});
