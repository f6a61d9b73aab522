import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { renderComposer } from './composer.fixture.tsx';

const toolbar = page.getByRole('toolbar', { name: 'Text formatting' });
const button = (name: string) => toolbar.getByRole('button', { name });

test('the toolbar appears above a selection, shows its formats and keeps the text selected', async () => {
  const { box, field, canonical } = await renderComposer({ text: 'some **bold** words' });
  await box.click();
  await expect.element(toolbar).not.toBeInTheDocument();
  field.setSelectionRange(7, 11);
  await expect.element(button('Bold')).toHaveAttribute('aria-pressed', 'true');
  expect(toolbar.element().getBoundingClientRect().bottom).toBeLessThanOrEqual(field.getBoundingClientRect().top + 8);
  await button('Bold').click();
  await expect.element(button('Bold')).toHaveAttribute('aria-pressed', 'false');
  await button('Italic').click();
  await button('Spoiler').click();
  expect(canonical()).toBe('some *||bold||* words');
  await expect.element(box).toHaveFocus();
  await expect.element(button('Italic')).toHaveAttribute('aria-pressed', 'true');
  await userEvent.keyboard('{ArrowRight}');
  await expect.element(toolbar).not.toBeInTheDocument();
});

test('the toolbar appears after a drag ends, and below the selection if there is no room above', async () => {
  const { field } = await renderComposer({ text: 'some words' });
  (field.closest('[style]') as HTMLElement).parentElement?.style.setProperty('padding-top', '0');
  field.focus();
  field.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  field.setSelectionRange(0, 4);
  await new Promise((done) => setTimeout(done, 100));
  await expect.element(toolbar).not.toBeInTheDocument();
  window.dispatchEvent(new PointerEvent('pointerup'));
  await expect.element(toolbar).toBeVisible();
  expect(toolbar.element().getBoundingClientRect().top).toBeGreaterThan(20);
});
