import { renderSVG } from 'uqr';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { QrColors } from '../theme/qr-colors.ts';

const ALT = { id: 'qrcode.alt', defaultMessage: 'QR code' };

export interface QRCodeProps {
  readonly value: string;
  /** Pixels. */
  readonly size?: number;
  /** How much of it may be covered or damaged: from L, the least, to H. */
  readonly level?: 'L' | 'M' | 'Q' | 'H';
  /** Black on white, unless given: every camera can read that. */
  readonly colors?: QrColors;
  readonly alt?: string;
  readonly className?: string;
}

export function QRCode({ value, size = 256, level = 'M', colors, alt, className }: QRCodeProps) {
  const { formatMessage } = useAppIntl();
  const src = qrCodeUrl(value, size, level, colors);
  if (!src) return <div className={className} style={{ width: size, height: size }} />;
  return <img src={src} alt={alt ?? formatMessage(ALT)} width={size} height={size} className={className} />;
}

function qrCodeUrl(
  value: string,
  size: number,
  ecc: QRCodeProps['level'],
  { dark, light }: QrColors = { dark: 'black', light: 'white' },
): string | undefined {
  try {
    const code = renderSVG(value, { ecc, border: 2, blackColor: dark, whiteColor: light });
    const svg = code.replace('<svg ', `<svg width="${size}" height="${size}" `);
    return `data:image/svg+xml;utf8,${encodeURIComponent(svg)}`;
  } catch (error) {
    console.error('QR Code generation error:', error); // A text can be too long.
    return undefined;
  }
}
