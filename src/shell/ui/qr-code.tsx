import { renderSVG } from 'uqr';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { QrColors } from '../theme/qr-colors.ts';

const ALT = { id: 'qrcode.alt', defaultMessage: 'QR code' };

export interface QRCodeProps {
  readonly value: string;
  /** In pixels. */
  readonly size?: number;
  /** Defaults to black on white, which every camera can read. */
  readonly colors?: QrColors;
  readonly alt?: string;
  readonly className?: string;
}

export function QRCode({ value, size = 256, colors, alt, className }: QRCodeProps) {
  const { formatMessage } = useAppIntl();
  const src = qrCodeUrl(value, size, colors);
  if (!src) return <div className={className} style={{ width: size, height: size }} />;
  return <img src={src} alt={alt ?? formatMessage(ALT)} width={size} height={size} className={className} />;
}

function qrCodeUrl(
  value: string,
  size: number,
  { dark, light }: QrColors = { dark: 'black', light: 'white' },
): string | undefined {
  try {
    const code = renderSVG(value, { ecc: 'M', border: 2, blackColor: dark, whiteColor: light });
    const svg = code.replace('<svg ', `<svg width="${size}" height="${size}" `);
    return `data:image/svg+xml;utf8,${encodeURIComponent(svg)}`;
  } catch (error) {
    console.error('QR Code generation error:', error); // The text may be too long.
    return undefined;
  }
}
