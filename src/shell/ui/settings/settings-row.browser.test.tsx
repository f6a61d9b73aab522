import '#src/styles/styles.css';
import { UserX } from 'lucide-react';
import { afterEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { SettingsRow } from './settings-row.tsx';
import { SettingsSection } from './settings-section.tsx';

afterEach(() => document.documentElement.style.removeProperty('--font-scale'));

test.each([
  ['with a click handler', 'Blocked people', 'None', () => {}],
  ['without a click handler', 'Used on this device', '1.4 MB', undefined],
])(
  'a settings row %s shows its whole label and value in large text on a small screen',
  async (_, label, value, onClick) => {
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
  },
);
