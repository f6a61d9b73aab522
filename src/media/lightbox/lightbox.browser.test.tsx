import '#src/styles/styles.css';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { rememberAttachmentBlob } from '#src/core/media/attachment-urls.ts';
import { paintPicture } from '#src/core/media/painted-picture.fixture.ts';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { Dialog, DialogContent, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { Lightbox } from './lightbox.tsx';

const PICTURE = await paintPicture(400, 300);
const media = ['a', 'b', 'c'].map((name, index) => ({
  url: `https://pictures.example/${name}.png`,
  alt: name,
  spoiler: index !== 1,
}));
for (const { url } of media) rememberAttachmentBlob(url, undefined, PICTURE);

async function openViewer(first: number) {
  const onClose = vi.fn<() => void>();
  function Viewer() {
    const [index, setIndex] = useState(first);
    const step = (by: number) => () => setIndex(index + by);
    return <Lightbox media={media} currentIndex={index} onClose={onClose} onNext={step(1)} onPrev={step(-1)} />;
  }
  const screen = await render(
    <AppProvider storageKey="lightbox-test">
      <Viewer />
    </AppProvider>,
  );
  return { screen, onClose, viewer: screen.getByRole('dialog') };
}

function swipe(element: Element, dx: number, dy: number): void {
  const fire = (type: string, x: number, y: number) =>
    element.dispatchEvent(
      new PointerEvent(type, {
        bubbles: true,
        pointerId: 5,
        pointerType: 'touch',
        isPrimary: true,
        clientX: x,
        clientY: y,
      }),
    );
  fire('pointerdown', 300, 300);
  fire('pointermove', 300 + dx / 2, 300 + dy / 2);
  fire('pointermove', 300 + dx, 300 + dy);
  fire('pointerup', 300 + dx, 300 + dy);
}

test('a horizontal swipe changes the image, and a vertical swipe closes the lightbox', async () => {
  const { viewer, onClose } = await openViewer(1);
  swipe(viewer.element(), -250, 0);
  await expect.element(viewer).toHaveTextContent('3 / 3');
  swipe(viewer.element(), -250, 0);
  await new Promise((resolve) => setTimeout(resolve, 400));
  await expect.element(viewer).toHaveTextContent('3 / 3');
  swipe(viewer.element(), 0, 250);
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce());
});

test('an opened spoiler is visible, and other spoilers stay covered until they are revealed', async () => {
  const { screen } = await openViewer(0);
  await expect.element(screen.getByRole('img', { name: 'a' })).toBeVisible();
  await userEvent.keyboard('{ArrowRight}{ArrowRight}');
  await expect.element(screen.getByRole('img', { name: 'c' })).not.toBeInTheDocument();
  await screen.getByRole('button', { name: 'Reveal spoiler' }).click();
  await expect.element(screen.getByRole('img', { name: 'c' })).toBeVisible();
});

test('a click beside the image closes the lightbox, a click on the image does not', async () => {
  const { screen, viewer, onClose } = await openViewer(1);
  await screen.getByRole('img', { name: 'b' }).click();
  expect(onClose).not.toHaveBeenCalled();
  await viewer.click({ position: { x: 100, y: 80 } });
  expect(onClose).toHaveBeenCalledOnce();
});

test('swiping a zoomed image pans it, and the zoom is reset after changing images', async () => {
  const { screen, viewer } = await openViewer(1);
  const picture = screen.getByRole('img', { name: 'b' });
  await expect.element(picture).toBeVisible();
  const place = () => picture.element().getBoundingClientRect();
  const { width } = place();
  vi.spyOn(Element.prototype, 'setPointerCapture').mockImplementation(() => {});
  const tapTwice = async (expected: number) => {
    for (let taps = 0; taps < 2; taps++) swipe(picture.element(), 0, 0);
    await vi.waitFor(() => expect(place().width).toBeCloseTo(expected));
  };
  await tapTwice(2.5 * width);
  await tapTwice(width);
  const wheel = new WheelEvent('wheel', { deltaY: -1, ctrlKey: true, bubbles: true, cancelable: true });
  for (let step = 0; step < 12; step++) picture.element().dispatchEvent(wheel);
  expect(place().width).toBeGreaterThan(2 * width);
  const before = place().left;
  swipe(picture.element(), -150, 0);
  expect(place().left).toBeLessThan(before);
  await expect.element(viewer).toHaveTextContent('2 / 3');
  await userEvent.keyboard('{ArrowRight}{ArrowLeft}');
  expect(place().width).toBe(width);
});

test('a right click on the image offers to save it', async () => {
  const { screen, viewer } = await openViewer(1);
  await screen.getByRole('img', { name: 'b' }).click({ button: 'right' });
  await expect.element(screen.getByRole('menuitem', { name: 'Save image' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(screen.getByRole('menuitem', { name: 'Save image' })).not.toBeInTheDocument();
  await expect.element(viewer).toBeVisible();
});

test('a lightbox opened from a dialog is shown above it', async () => {
  const stay = () => {};
  function PictureDialog() {
    const [isShown, setIsShown] = useState(false);
    return (
      <>
        <Dialog open>
          <DialogContent aria-describedby={undefined}>
            <DialogTitle>About it</DialogTitle>
            <button type="button" onClick={() => setIsShown(true)}>
              show
            </button>
          </DialogContent>
        </Dialog>
        {isShown && <Lightbox media={media} currentIndex={1} onClose={stay} onNext={stay} onPrev={stay} />}
      </>
    );
  }
  const screen = await render(
    <AppProvider storageKey="lightbox-test">
      <PictureDialog />
    </AppProvider>,
  );
  await screen.getByRole('button', { name: 'show' }).click();
  const viewer = screen.getByRole('dialog', { name: 'Pictures' });
  await expect.element(viewer).toBeVisible();
  expect(viewer.element().contains(document.elementFromPoint(innerWidth / 2, innerHeight / 2))).toBe(true);
});
