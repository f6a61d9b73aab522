import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { rememberAttachmentBlob } from '#src/core/media/attachment-urls.ts';
import { sha256Hex } from '#src/core/media/media-hash.ts';
import { DEFAULT_BLOSSOM_SERVERS } from '#src/core/media/media-servers.ts';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { AvatarInitial } from './avatar-initial.tsx';
import { Avatar, AvatarFallback, AvatarImage, type AvatarImageProps } from './avatar.tsx';
import { ProfileHookContext } from './people-context.ts';
import { UserName } from './user-name.tsx';

const PUBKEY = `000a${'0'.repeat(56)}7f3c`;
const FACE_URL = 'https://faces.example/ada.svg';
const FACE = '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><path d="M0 0h8v8H0z"/></svg>';

const showPicture = (props: AvatarImageProps) =>
  render(
    <AppProvider storageKey="avatar-test">
      <Avatar>
        <AvatarImage {...props} />
        <AvatarFallback>A</AvatarFallback>
      </Avatar>
    </AppProvider>,
  );

test('the picture takes the place of the letter once it can be seen', async () => {
  rememberAttachmentBlob(FACE_URL, undefined, new Blob([FACE], { type: 'image/svg+xml' }));
  const screen = await showPicture({ src: FACE_URL, alt: 'Ada' });
  await expect.element(screen.getByRole('img', { name: 'Ada' })).toBeVisible();
  await expect.element(screen.getByText('A', { exact: true })).not.toBeVisible();
});

test('a media server shows only the picture that its address names; the next one is asked when it sends another', async () => {
  const hash = await sha256Hex(new TextEncoder().encode(FACE));
  const [lying, honest] = DEFAULT_BLOSSOM_SERVERS;
  const asked: string[] = [];
  const answer = (url: string) => new Response(url.startsWith(honest ?? '') ? FACE : FACE.replace('8v8', '4v4'));
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input) => {
    asked.push(input as string);
    return answer(input as string);
  });
  const screen = await showPicture({ src: `${lying}${hash}.svg`, alt: 'Ada' });
  const picture = screen.getByRole('img', { name: 'Ada' });
  await expect.element(picture).toBeVisible();
  const shown = (picture.element() as HTMLImageElement).src;
  expect(asked.map((url) => new URL(url).origin)).toEqual([lying, honest].map((url) => new URL(url ?? '').origin));
  vi.restoreAllMocks();
  expect(await (await fetch(shown)).text()).toBe(FACE);
});

test('a picture that nobody can open leaves the letter', async () => {
  const encryption = { algorithm: 'aes-gcm', key: 'a'.repeat(63), nonce: 'ab' };
  const screen = await showPicture({ src: FACE_URL, imeta: { encryption }, alt: 'Ada' });
  await expect.element(screen.getByText('A', { exact: true })).toBeVisible();
  await expect.element(screen.getByRole('img')).not.toBeInTheDocument();
});

test.each([
  ['Ada', 'A'],
  ['  clara', 'C'],
  ['🌊 wave', '🌊'],
  ['   ', '?'],
  ['', '?'],
])('the name "%s" is drawn as "%s"', async (name, initial) => {
  const { container } = await render(<AvatarInitial name={name} />);
  expect(container.textContent).toBe(initial);
});

test('a stranger has a face and an id in a colour of their own, and a gap while the profile is on its way', async () => {
  const stranger = (
    <>
      <AvatarInitial name="Anonymous" pubkey={PUBKEY} />
      <UserName pubkey={PUBKEY} />
    </>
  );
  const known = await render(stranger);
  expect(known.container.textContent).toBe('Anonymous#7f3c');
  expect(known.container.querySelector('svg')?.parentElement?.style.color).toBe('rgb(224, 105, 82)'); // hue 10
  const pending = await render(<ProfileHookContext value={() => ({ pending: true })}>{stranger}</ProfileHookContext>);
  expect(pending.container.textContent).toBe('');
  expect(pending.container.querySelectorAll('.skeleton')).toHaveLength(2);
});

test.each([
  ['😀', true],
  ['ab', false],
  ['😀'.repeat(11), false],
])('the shape %s cuts the avatar: %s', async (shape, cut) => {
  const { container } = await render(<Avatar shape={shape} />);
  const style = getComputedStyle(container.querySelector('.avatar') as Element);
  expect([style.maskImage.startsWith('url("data:image/png'), style.borderRadius !== '0px']).toEqual([cut, !cut]);
});

test('a shape that was drawn before the emoji font came is drawn again', async () => {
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
