import { QRCode } from '#src/shell/ui/qr-code.tsx';

interface PaymentQrProps {
  readonly value: string;
  /** For screen readers. */
  readonly label: string;
  /** In pixels. */
  readonly size?: number;
}

/** A QR code for a wallet on another device. */
export const PaymentQr = ({ value, label, size = 220 }: PaymentQrProps) => (
  <div role="img" aria-label={label} className="w-fit rounded-md bg-white p-2">
    <QRCode value={value} size={size} />
  </div>
);
