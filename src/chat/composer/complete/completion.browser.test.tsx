import { npubEncode } from 'nostr-tools/nip19';
import { expect, onTestFinished, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { CustomEmojisContext } from '#src/personal/emoji/custom-emojis.ts';
import { tap } from '#src/shell/gestures/touch.fixture.ts';
import { renderComposer, type TestComposerOptions } from '../text/composer.fixture.tsx';
import { loadEmojiData } from './emoji-data.ts';
import { EmojiShortcodeAutocomplete } from './emoji-shortcode-autocomplete.tsx';
import { MentionAutocomplete, type MentionAutocompleteProps } from './mention-autocomplete.tsx';

const [ANN, BEA, ZOE] = ['a1', 'b2', 'c3'].map((digits) => digits.repeat(32) as Pubkey) as [Pubkey, Pubkey, Pubkey];
const names = { [ANN]: 'Ann', [BEA]: 'Bea Ann', [ZOE]: 'Zoe' };
const PARTY = { shortcode: 'party', url: 'https://emoji.example/party.png' };

const renderMentions = (props: Partial<MentionAutocompleteProps> = {}, options: TestComposerOptions = {}) =>
  renderComposer({
    names,
    ...options,
    lists: (rich) => (
      <MentionAutocomplete
        textareaRef={rich.textareaRef}
        content={rich.display}
        onInsertMention={({ start, end, replacement }) => rich.handle.replaceRange(start, end, replacement)}
        isMentionStart={rich.handle.isMentionStart}
        restrictToPubkeys={[ZOE, BEA, ANN]}
        {...props}
      />
    ),
  });

/** The first text in each row. */
const options = () =>
  page
    .getByRole('option')
    .elements()
    .map((row) => row.querySelector('.truncate')?.textContent);
const highlighted = () => page.getByRole('option', { selected: true });

test('keys choose a user from the mention list, and reach the composer only after it closes', async () => {
  const onKeyDown = vi.fn<(event: { key: string }) => void>();
  const { box, field, canonical } = await renderMentions({}, { onKeyDown: ({ key }) => onKeyDown({ key }) });
  await box.click();
  await userEvent.keyboard('hi @an');
  await expect.element(highlighted()).toHaveTextContent('Ann');
  expect(options()).toHaveLength(2);
  expect(field.getAttribute('aria-activedescendant')).toBe(highlighted().element().id);
  onKeyDown.mockClear();
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(highlighted()).toHaveTextContent('Bea Ann');
  await userEvent.keyboard('{ArrowDown}{Enter}');
  expect(onKeyDown).not.toHaveBeenCalled();
  expect([field.value, canonical()]).toEqual(['hi @Ann ', `hi nostr:${npubEncode(ANN)} `]);
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument();
  expect(field.hasAttribute('aria-activedescendant')).toBe(false);
  await userEvent.keyboard('{Enter}');
  expect(onKeyDown).toHaveBeenCalledWith({ key: 'Enter' });
  await userEvent.keyboard('{Control>}z{/Control}{Control>}z{/Control}');
  expect(canonical()).toBe('hi @an');
});

test('a mention list with 500 options renders 40 first, and more as the user scrolls', async () => {
  const peers = Array.from({ length: 500 }, (_, index) => {
    const name = `Robot ${index}`;
    return { id: name, identity: { name }, mention: `@${name}` };
  });
  const { box } = await renderMentions({ peers });
  await box.click();
  await userEvent.keyboard('@robot');
  await expect.poll(() => options().length).toBe(40);
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(highlighted()).toHaveAttribute('aria-posinset', '2');
  const list = page.getByRole('listbox').element();
  list.scrollTop = list.scrollHeight;
  await expect.poll(() => options().length).toBeGreaterThan(60);
  await expect.element(highlighted()).toHaveAttribute('aria-setsize', '500');
});

test('Enter that ends an input method’s composition does not choose a mention', async () => {
  const { box, field } = await renderMentions();
  await box.click();
  await userEvent.keyboard('@an');
  await expect.element(highlighted()).toHaveTextContent('Ann');
  // Some browsers report the composing key only with this key code.
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 });
  expect(field.value).toBe('@an');
  await userEvent.keyboard('{Enter}');
  expect(field.value).toBe('@Ann ');
});

test('"@" lists users by name, then roles, then everyone; a click keeps the text box focused', async () => {
  const onPickRole = vi.fn<(id: string) => void>();
  const roles = [
    { id: 'r1', name: 'Cooks' },
    { id: 'r2', name: '' },
  ];
  const { box, canonical } = await renderMentions({ roles, allowEveryone: true, onPickRole });
  await box.click();
  await userEvent.keyboard('@');
  await expect.poll(options).toHaveLength(5);
  expect(options()).toEqual(['Ann', 'Bea Ann', 'Zoe', '@Cooks', '@everyone']);
  await page.getByRole('option', { name: '@Cooks' }).click();
  await expect.element(box).toHaveFocus();
  expect([canonical(), onPickRole.mock.calls]).toEqual(['@Cooks ', [['r1']]]);
});

test('a finger chooses a suggestion without pressing what is below the list', async () => {
  const { box, field } = await renderMentions();
  await box.click();
  await userEvent.keyboard('@an');
  await expect.element(highlighted()).toHaveTextContent('Ann');
  const onPress = vi.fn<() => void>();
  const below = document.body.appendChild(document.createElement('button'));
  onTestFinished(() => below.remove());
  below.style.cssText = 'position: fixed; inset: 0';
  below.addEventListener('click', onPress);
  await tap(highlighted().element());
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument();
  expect(field.value).toBe('@Ann ');
  expect(onPress).not.toHaveBeenCalled();
  await expect.element(box).toHaveFocus();
});

test.each([
  ['an email address', 'ann@e'],
  ['the caret inside an existing mention', '{Home}{ArrowRight}'],
  ['a space after the name', '@ann '],
])('%s opens no mention list', async (_, keys) => {
  const { field } = await renderMentions({}, { text: keys.startsWith('{') ? `nostr:${npubEncode(ANN)}` : '' });
  field.focus();
  await userEvent.keyboard(keys);
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument();
});

test('Escape or scrolling the page closes the mention list, scrolling the list does not', async () => {
  const { box, field } = await renderMentions();
  await box.click();
  await userEvent.keyboard('@');
  const list = page.getByRole('listbox');
  await expect.element(list).toBeVisible();
  list.element().dispatchEvent(new Event('scroll'));
  await expect.element(list).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(list).not.toBeInTheDocument();
  expect(field.value).toBe('@');
  await userEvent.keyboard('a');
  await expect.element(list).toBeVisible();
  document.dispatchEvent(new Event('scroll'));
  await expect.element(list).not.toBeInTheDocument();
});

test('the mention list stays open if a new message scrolls the chat, but not if the user does', async () => {
  const { box, field } = await renderMentions();
  const conversation = document.body.appendChild(document.createElement('div'));
  onTestFinished(() => conversation.remove());
  conversation.style.cssText = 'position: fixed; top: 0; height: 100px; overflow-y: auto';
  const receive = () => {
    conversation.append(
      Object.assign(document.createElement('p'), { textContent: 'A message', style: 'height: 80px' }),
    );
    conversation.scrollTop = conversation.scrollHeight;
  };
  const hasScrolled = () => new Promise((resolve) => conversation.addEventListener('scroll', resolve, { once: true }));
  receive();
  receive();
  await hasScrolled();
  await box.click();
  await userEvent.keyboard('@an');
  const list = page.getByRole('listbox');
  await expect.element(list).toBeVisible();
  receive();
  await hasScrolled();
  await userEvent.keyboard('{Enter}@');
  expect(field.value).toBe('@Ann @');
  await expect.element(list).toBeVisible();
  conversation.scrollTop = 10;
  await expect.element(list).not.toBeInTheDocument();
});

test('emoji are suggested by name, custom ones first; a custom emoji is a single character', async () => {
  await loadEmojiData();
  const { box, field, canonical } = await renderComposer({
    emojiUrl: (shortcode) => (shortcode === PARTY.shortcode ? PARTY.url : undefined),
    lists: (rich) => (
      <CustomEmojisContext value={{ emojis: [PARTY], isLoading: false }}>
        <EmojiShortcodeAutocomplete
          textareaRef={rich.textareaRef}
          content={rich.display}
          onInsertEmoji={({ start, end, replacement }) => rich.handle.replaceRange(start, end, replacement)}
        />
      </CustomEmojisContext>
    ),
  });
  await box.click();
  await userEvent.keyboard(':par');
  await expect.element(highlighted()).toHaveTextContent(':party:');
  await userEvent.keyboard('{Tab}:tada');
  await expect.element(highlighted()).toHaveTextContent('🎉:tada:');
  await userEvent.keyboard('{Enter}');
  expect([canonical(), field.value]).toEqual([':party: 🎉', '⬜ 🎉']);
  await userEvent.keyboard(' :qqqq{Enter}');
  expect(canonical()).toBe(':party: 🎉 :qqqq\n');
});
