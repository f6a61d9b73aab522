import { useState, type CSSProperties, type PointerEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { hexToHsl, hslToHex, hslToRgb, parseHsl, rgbToHex } from '#src/shell/theme/colors.ts';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import { hsvOf, hsvToHsl } from './hsv.ts';

const MESSAGES = messageDescriptorMap({
  hex: { id: 'colorPicker.hex', defaultMessage: 'Hex color' },
});

const FULL_HEX = /^#[0-9a-f]{6}$/i;
const RAINBOW = `linear-gradient(to right, ${[0, 60, 120, 180, 240, 300, 360].map((hue) => `hsl(${hue} 100% 50%)`).join()})`;

export interface ColorPickerProps {
  readonly label: string;
  /** As themes store it, such as "222 18% 9%". */
  readonly value: string;
  readonly onChange: (value: string) => void;
}

/** The last picked or typed colour. It applies until the value is changed from outside. */
interface Draft {
  readonly value: string;
  readonly text: string;
  readonly hue: number;
}

/** A swatch that opens a picker: the shades of a hue, the hues, and the colour as text. */
export function ColorPicker({ label, value, onChange }: ColorPickerProps) {
  const { formatMessage } = useAppIntl();
  const [draft, setDraft] = useState<Draft>();
  // Grey has no hue, and black no saturation. Without the draft, the marker would jump while it is dragged.
  const current = draft?.value === value ? draft : { value, text: hslToHex(value), hue: parseHsl(value).h };
  const { hue, text } = current;
  const shade = hsvOf(parseHsl(value));

  const pick = (hex: string, nextHue: number) => {
    const next = hexToHsl(hex);
    setDraft({ value: next, text: hex, hue: nextHue });
    onChange(next);
  };
  const pickShade = (x: number, y: number, ofHue = hue) => {
    const { s, l } = hsvToHsl(100 * x, 100 * (1 - y));
    pick(rgbToHex(...hslToRgb(ofHue, s, l)), ofHue);
  };
  const type = (typed: string) => {
    const next = typed.startsWith('#') ? typed : `#${typed}`;
    if (FULL_HEX.test(next)) pick(next, parseHsl(hexToHsl(next)).h);
    else setDraft({ value, text: next, hue });
  };

  return (
    <Popover>
      <div className="grid justify-items-center gap-1.5 text-sm">
        <PopoverTrigger
          aria-label={label}
          className="size-11 rounded-full border border-input outline-offset-2"
          style={{ backgroundColor: `hsl(${value})` }}
        />
        <span aria-hidden>{label}</span>
      </div>
      <PopoverContent aria-label={label} className="grid w-64 gap-3 p-3">
        <PickArea
          className="h-40 rounded-sm"
          background={`linear-gradient(to top, #000, transparent), linear-gradient(to right, #fff, hsl(${hue} 100% 50%))`}
          marker={{ left: `${shade.s}%`, top: `${100 - shade.v}%` }}
          onPick={(x, y) => pickShade(x, y)}
        />
        <PickArea
          className="h-4 rounded-full"
          background={RAINBOW}
          marker={{ left: `${(hue / 360) * 100}%`, top: '50%' }}
          onPick={(x) => pickShade(shade.s / 100, 1 - shade.v / 100, Math.round(360 * x))}
        />
        <Input
          aria-label={formatMessage(MESSAGES.hex)}
          value={text}
          maxLength={7}
          spellCheck={false}
          autoComplete="off"
          className="font-mono uppercase"
          onChange={({ currentTarget }) => type(currentTarget.value)}
        />
      </PopoverContent>
    </Popover>
  );
}

interface PickAreaProps {
  readonly background: string;
  readonly marker: CSSProperties;
  readonly className: string;
  /** Both are from 0 to 1, starting at the top left. */
  readonly onPick: (x: number, y: number) => void;
}

/** For pointers only. Keyboard users type the colour. */
function PickArea({ background, marker, className, onPick }: PickAreaProps) {
  const pickAt = ({ currentTarget, clientX, clientY }: PointerEvent) => {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    onPick(share(clientX - left, width), share(clientY - top, height));
  };
  return (
    <div
      aria-hidden
      className={`relative cursor-crosshair touch-none ${className}`}
      style={{ background }}
      onPointerDown={(event) => {
        event.preventDefault();
        event.currentTarget.setPointerCapture(event.pointerId);
        pickAt(event);
      }}
      onPointerMove={(event) => event.currentTarget.hasPointerCapture(event.pointerId) && pickAt(event)}
    >
      <span
        className="pointer-events-none absolute size-4 -translate-1/2 rounded-full border-2 border-white shadow-[0_0_0_1px_#0009]"
        style={marker}
      />
    </div>
  );
}

const share = (offset: number, size: number): number => Math.min(1, Math.max(0, offset / size));
