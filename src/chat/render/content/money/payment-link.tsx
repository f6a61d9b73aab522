import { isPayableUri } from '#src/accounts/lists/payments/payable-uri.ts';
import { OutsideLink } from '../links/plain-link.tsx';
import { shownAddress } from '../links/shown-address.ts';

/** Leads to the reader's wallet. An address that nobody can pay stays text. */
export const PaymentLink = ({ url }: { readonly url: string }) =>
  isPayableUri(url) ? <OutsideLink href={url}>{shownAddress(url)}</OutsideLink> : url;
