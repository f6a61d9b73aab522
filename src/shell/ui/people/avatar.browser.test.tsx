import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { rememberAttachmentBlob } from '#src/core/media/attachment-urls.ts';
import { sha256Hex } from '#src/core/media/media-hash.ts';
import { DEFAULT_BLOSSOM_SERVERS } from '#src/core/media/media-servers.ts';
import { paintPicture } from '#src/core/media/painted-picture.fixture.ts';
import { setNameDisambiguator } from '#src/core/profiles/distinct-name.ts';
import { disambiguateName, noteAuthorName } from '#src/core/profiles/namesakes.ts';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { AvatarInitial } from './avatar-initial.tsx';
import { Avatar, AvatarFallback, AvatarImage, type AvatarImageProps, ShowAvatarsContext } from './avatar.tsx';
import { ProfileHookContext } from './people-context.ts';
import { UserName } from './user-name.tsx';

const PUBKEY = `000a${'0'.repeat(56)}7f3c`;
const NEWCOMER = '1'.padStart(64, '0');
const AVATAR_URL = 'https://faces.example/ada.png';
const AVATAR = await paintPicture(8, 8);
const OTHER_AVATAR = await paintPicture(4, 4);

const showPicture = (props: AvatarImageProps) =>
  render(
    <AppProvider storageKey="avatar-test">
      <Avatar>
        <AvatarImage {...props} />
        <AvatarFallback>A</AvatarFallback>
      </Avatar>
    </AppProvider>,
  );

test('the avatar image replaces the initial once it has loaded', async () => {
  rememberAttachmentBlob(AVATAR_URL, undefined, AVATAR);
  const screen = await showPicture({ src: AVATAR_URL, alt: 'Ada' });
  await expect.element(screen.getByRole('img', { name: 'Ada' })).toBeVisible();
  await expect.element(screen.getByText('A', { exact: true })).not.toBeVisible();
});

test('an avatar that does not match the hash in its URL is fetched from the next media server', async () => {
  const hash = await sha256Hex(await AVATAR.arrayBuffer());
  const [lying, honest] = DEFAULT_BLOSSOM_SERVERS;
  const asked: string[] = [];
  const answer = (url: string) => new Response(url.startsWith(honest ?? '') ? AVATAR : OTHER_AVATAR);
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input) => {
    asked.push(input as string);
    return answer(input as string);
  });
  const screen = await showPicture({ src: `${lying}${hash}.png`, alt: 'Ada' });
  const picture = screen.getByRole('img', { name: 'Ada' });
  await expect.element(picture).toBeVisible();
  const shown = (picture.element() as HTMLImageElement).src;
  expect(asked.map((url) => new URL(url).origin)).toEqual([lying, honest].map((url) => new URL(url ?? '').origin));
  vi.restoreAllMocks();
  expect(await sha256Hex(await (await fetch(shown)).arrayBuffer())).toBe(hash);
});

test('an avatar’s copy is not loaded from a server that may not learn who views it', async () => {
  const copy = 'https://spy.example/ada.png';
  rememberAttachmentBlob(copy, undefined, AVATAR);
  const screen = await render(
    <AppProvider storageKey="avatar-test">
      <ShowAvatarsContext value={(url) => url !== copy}>
        <AvatarImage src="https://faces.example/missing.png" imeta={{ fallbacks: [copy] }} />
      </ShowAvatarsContext>
    </AppProvider>,
  );
  await expect.poll(() => screen.container.querySelector('.avatar-image')).toBeNull();
});

test('an avatar that failed while the device was offline is loaded once it is back', async () => {
  const onLine = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  const load = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'));
  const hash = await sha256Hex(await AVATAR.slice(1).arrayBuffer());
  const screen = await showPicture({ src: `${DEFAULT_BLOSSOM_SERVERS[0]}${hash}.png`, alt: 'Ada' });
  // It is only removed after all sources have failed.
  await expect.poll(() => screen.container.querySelector('.avatar-image')).toBeNull();
  onLine.mockRestore();
  load.mockResolvedValue(new Response(AVATAR.slice(1)));
  window.dispatchEvent(new Event('online'));
  await expect.element(screen.getByRole('img', { name: 'Ada' })).toBeInTheDocument();
  vi.restoreAllMocks();
});

test('an avatar that can’t be decrypted leaves the initial in place', async () => {
  const encryption = { algorithm: 'aes-gcm', key: 'a'.repeat(63), nonce: 'ab' };
  const screen = await showPicture({ src: AVATAR_URL, imeta: { encryption }, alt: 'Ada' });
  await expect.element(screen.getByText('A', { exact: true })).toBeVisible();
  await expect.element(screen.getByRole('img')).not.toBeInTheDocument();
});

test.each([
  ['Ada', 'A'],
  ['  clara', 'C'],
  ['🌊 wave', '🌊'],
  ['   ', '?'],
  ['', '?'],
])('AvatarInitial shows the name "%s" as "%s"', async (name, initial) => {
  const { container } = await render(<AvatarInitial name={name} />);
  expect(container.textContent).toBe(initial);
});

test('an unnamed user has a tinted avatar and an id suffix, and skeletons while the profile loads', async () => {
  const stranger = (
    <>
      <AvatarInitial name="Anonymous" pubkey={PUBKEY} />
      <UserName pubkey={PUBKEY} />
    </>
  );
  const known = await render(stranger);
  expect(known.container.textContent).toBe('Anonymous#7f3c');
  expect(known.container.querySelector('svg')?.parentElement?.style.getPropertyValue('--tint')).toBe('hsl(10 70% 60%)');
  const pending = await render(<ProfileHookContext value={() => ({ pending: true })}>{stranger}</ProfileHookContext>);
  expect(pending.container.textContent).toBe('');
  expect(pending.container.querySelectorAll('.skeleton')).toHaveLength(2);
});

test('two users with the same name are both shown with a suffix', async () => {
  const ada = { name: 'Ada' };
  noteAuthorName(PUBKEY, { metadata: ada });
  const people = (
    <ProfileHookContext value={() => ({ metadata: ada, pending: false })}>
      {[PUBKEY, NEWCOMER].map((pubkey) => (
        <UserName key={pubkey} pubkey={pubkey} />
      ))}
    </ProfileHookContext>
  );
  const { container } = await render(people);
  expect(container.textContent).toBe('AdaAda');
  const stop = setNameDisambiguator(disambiguateName);
  await expect.poll(() => container.textContent).toBe('AdaAda#0001');
  noteAuthorName(NEWCOMER, { metadata: ada });
  await expect.poll(() => container.textContent).toBe('Ada#7f3cAda#0001');
  stop();
});

test.each([
  ['😀', true],
  ['ab', false],
  ['😀'.repeat(11), false],
])('the avatar shape %s is applied as a mask: %s', async (shape, cut) => {
  const { container } = await render(<Avatar shape={shape} />);
  const style = getComputedStyle(container.querySelector('.avatar') as Element);
  expect([style.maskImage.startsWith('url("data:image/png'), style.borderRadius !== '0px']).toEqual([cut, !cut]);
});

test('an avatar shape is rendered again once the emoji font has loaded', async () => {
  const font = Promise.withResolvers<FontFace[]>();
  vi.spyOn(document.fonts, 'check').mockReturnValue(false);
  vi.spyOn(document.fonts, 'load').mockReturnValue(font.promise);
  const draw = vi.spyOn(HTMLCanvasElement.prototype, 'toDataURL').mockReturnValue('data:image/png,boxes');
  const { container } = await render(<Avatar shape="🇳🇴" />);
  const mask = () => getComputedStyle(container.querySelector('.avatar') as Element).maskImage;
  expect(mask()).toContain('boxes');
  draw.mockReturnValue('data:image/png,flag');
  font.resolve([]);
  await expect.poll(mask).toContain('flag');
  vi.restoreAllMocks();
});
