import { useRef, type CSSProperties, type KeyboardEvent, type PointerEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  CROP_HANDLES,
  moveCrop,
  resizeCrop,
  rotatedSize,
  type CropHandle,
  type CropRect,
  type Rotation,
  type Size,
} from './crop-geometry.ts';

const MESSAGES = messageDescriptorMap({
  selection: { id: 'imageCropDialog.selection', defaultMessage: 'Crop selection' },
  resize: {
    id: 'imageCropDialog.resize',
    defaultMessage:
      '{edge, select, n {Resize top edge} ne {Resize top right corner} e {Resize right edge} se {Resize bottom right corner} s {Resize bottom edge} sw {Resize bottom left corner} w {Resize left edge} other {Resize top left corner}}',
  },
});

const STEPS: Readonly<Record<string, readonly [dx: number, dy: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};
const LARGE_STEP = 10;
/**
 * The smallest frame when dragging, as a share of the shorter side. With the keyboard, it can be as small as one pixel.
 */
const LEAST_SHARE = 0.01;

const CURSORS: Readonly<Record<CropHandle, string>> = {
  nw: 'cursor-nwse-resize',
  se: 'cursor-nwse-resize',
  ne: 'cursor-nesw-resize',
  sw: 'cursor-nesw-resize',
  n: 'cursor-ns-resize',
  s: 'cursor-ns-resize',
  e: 'cursor-ew-resize',
  w: 'cursor-ew-resize',
};

interface Drag {
  readonly pointerId: number;
  readonly x: number;
  readonly y: number;
  /** Size of the image on the screen. */
  readonly shown: Size;
  readonly crop: CropRect;
  /** If undefined, the whole frame moves. */
  readonly handle: CropHandle | undefined;
}

export interface CropStageProps {
  readonly imageSrc: string;
  /** Size of the image in its file. */
  readonly source: Size;
  readonly crop: CropRect;
  readonly rotation: Rotation;
  readonly mirror: boolean;
  readonly aspect?: number | undefined;
  readonly disabled: boolean;
  readonly onChange: (crop: CropRect) => void;
}

/** The image with the crop frame, for pointers and arrow keys. */
export function CropStage(props: CropStageProps) {
  const { aspect, crop, disabled, imageSrc, mirror, onChange, rotation, source } = props;
  const { formatMessage } = useAppIntl();
  const stage = useRef<HTMLDivElement>(null);
  const drag = useRef<Drag>(undefined);
  const bounds = rotatedSize(source, rotation);

  const change = (from: CropRect, handle: CropHandle | undefined, dx: number, dy: number, least: number) =>
    onChange(handle ? resizeCrop(from, handle, dx, dy, bounds, aspect, least) : moveCrop(from, dx, dy, bounds));
  const grips = {
    onPointerDown(event: PointerEvent<HTMLElement>) {
      const { width = 0, height = 0 } = stage.current?.getBoundingClientRect() ?? {};
      if (disabled || event.button !== 0 || width === 0 || height === 0) return;
      event.preventDefault();
      event.stopPropagation();
      const { clientX: x, clientY: y, currentTarget, pointerId, target } = event;
      (target as HTMLElement).closest<HTMLElement>('button, [role=group]')?.focus({ preventScroll: true });
      currentTarget.setPointerCapture(pointerId);
      drag.current = { pointerId, x, y, shown: { width, height }, crop, handle: handleOf(target) };
    },
    onPointerMove({ clientX, clientY, pointerId }: PointerEvent) {
      const from = drag.current;
      if (from?.pointerId !== pointerId) return;
      const dx = ((clientX - from.x) * bounds.width) / from.shown.width;
      const dy = ((clientY - from.y) * bounds.height) / from.shown.height;
      change(from.crop, from.handle, dx, dy, Math.min(bounds.width, bounds.height) * LEAST_SHARE);
    },
    onLostPointerCapture() {
      drag.current = undefined;
    },
    onKeyDown(event: KeyboardEvent) {
      const step = STEPS[event.key];
      if (!step || disabled) return;
      event.preventDefault();
      event.stopPropagation();
      const size = event.shiftKey ? LARGE_STEP : 1;
      change(crop, handleOf(event.target), step[0] * size, step[1] * size, 1);
    },
  };

  return (
    <div className="@container-[size] grid h-[clamp(10rem,48dvh,30rem)] touch-none place-items-center overflow-hidden bg-black select-none">
      <div
        ref={stage}
        className="relative"
        style={{
          aspectRatio: `${bounds.width} / ${bounds.height}`,
          width: `min(100cqw - 3rem, (100cqh - 3rem) * ${bounds.width / bounds.height})`,
        }}
      >
        <div className="absolute inset-0 overflow-hidden">
          <img
            src={imageSrc}
            alt=""
            draggable={false}
            className="absolute top-1/2 left-1/2 max-w-none"
            style={{
              width: share(source.width, bounds.width),
              height: share(source.height, bounds.height),
              transform: `translate(-50%, -50%) rotate(${rotation}deg) scaleX(${mirror ? -1 : 1})`,
            }}
          />
          <div className="absolute shadow-[0_0_0_100vmax_rgb(0_0_0/0.55)]" style={placeOf(crop, bounds)} />
        </div>
        {/* oxlint-disable jsx-a11y/no-noninteractive-tabindex -- the arrow keys move it */}
        <div
          role="group"
          tabIndex={0}
          aria-label={formatMessage(MESSAGES.selection)}
          {...grips}
          className="absolute cursor-move border-2 border-white focus-visible:outline-white"
          style={{ ...placeOf(crop, bounds), ...THIRDS }}
        >
          {CROP_HANDLES.map((handle) => (
            <button
              key={handle}
              type="button"
              aria-label={formatMessage(MESSAGES.resize, { edge: handle })}
              data-handle={handle}
              className={`group absolute grid size-7 -translate-1/2 place-items-center outline-none touch:size-11 ${CURSORS[handle]}`}
              style={handlePlace(handle)}
            >
              <span className="size-3 border border-black/60 bg-white group-focus-visible:size-5 group-focus-visible:border-2 group-focus-visible:border-white group-focus-visible:bg-black" />
            </button>
          ))}
        </div>
        {/* oxlint-enable jsx-a11y/no-noninteractive-tabindex */}
      </div>
    </div>
  );
}

/** Lines that divide the frame into nine parts. */
const THIRDS: CSSProperties = {
  backgroundImage: ['to right', 'to bottom']
    .flatMap((side) =>
      [33.33, 66.67].map((at) => `linear-gradient(${side}, #0000 ${at}%, #fff6 ${at}% calc(${at}% + 1px), #0000 0)`),
    )
    .join(),
};

const handleOf = (target: EventTarget): CropHandle | undefined =>
  (target as Element).closest<HTMLElement>('[data-handle]')?.dataset.handle as CropHandle | undefined;

const share = (part: number, whole: number): string => `${(100 * part) / whole}%`;

const placeOf = (crop: CropRect, bounds: Size): CSSProperties => ({
  left: share(crop.x, bounds.width),
  top: share(crop.y, bounds.height),
  width: share(crop.width, bounds.width),
  height: share(crop.height, bounds.height),
});

const handlePlace = (handle: CropHandle): CSSProperties => ({
  left: handle.includes('w') ? 0 : handle.includes('e') ? '100%' : '50%',
  top: handle.includes('n') ? 0 : handle.includes('s') ? '100%' : '50%',
});
