import '#src/styles/styles.css';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppContext } from '#src/core/config/app-context.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { ChromeDialogContent, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { EmojiRows } from './emoji-rows.tsx';

test('the remove button of an emoji with a long shortcode fits on a phone screen', async () => {
  await page.viewport(360, 640);
  const row = {
    id: 'a',
    shortcode: 'a_shortcode_that_goes_on_for_quite_a_while',
    url: 'https://pictures.example/a.png',
  };
  await render(
    <AppContext value={settingsOf()}>
      <Dialog open>
        <ChromeDialogContent title="Pack">
          <fieldset className="grid min-w-0 gap-4">
            <div className="grid gap-1.5">
              <EmojiRows rows={[row]} faulty={new Set()} disabled={false} onChange={() => {}} />
            </div>
          </fieldset>
        </ChromeDialogContent>
      </Dialog>
    </AppContext>,
  );
  const { right } = page
    .getByRole('button', { name: /Remove/ })
    .element()
    .getBoundingClientRect();
  const { right: edge } = page.getByRole('list').element().getBoundingClientRect();
  expect(right).toBeLessThanOrEqual(edge);
  expect(edge).toBeLessThan(360);
});
