// Requests an invoice from the service behind a Lightning address (LUD-06, LUD-16, NIP-57).
import { isHex64 } from '#src/core/contracts/ids.ts';
import { BECH32, readBech32, wordsToBytes } from '#src/core/nostr/bech32.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { isConfiguredLocalHost, isPrivateHost } from '#src/core/urls/private-host.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { type Msats, parseMsats } from '../amounts.ts';

const TEXTS = messageDescriptorMap({
  noAddress: { id: 'lnurl.noAddress', defaultMessage: 'Recipient has no lightning address.' },
  unreachable: {
    id: 'lnurl.unreachable',
    defaultMessage: "Couldn't reach the recipient's lightning wallet service.",
  },
  serviceError: { id: 'lnurl.serviceError', defaultMessage: 'Lightning wallet service error.' },
  notPayable: {
    id: 'lnurl.notPayable',
    defaultMessage: "Recipient's lightning address doesn't accept payments.",
  },
  invoiceUnreachable: {
    id: 'lnurl.invoiceUnreachable',
    defaultMessage: "Couldn't fetch an invoice from the recipient's wallet service.",
  },
  invoiceRejected: { id: 'lnurl.invoiceRejected', defaultMessage: 'Invoice request rejected.' },
  noInvoice: { id: 'lnurl.noInvoice', defaultMessage: 'The wallet service returned no invoice.' },
});

/** Where a person can be paid, as stated in their profile. */
export interface LightningSource {
  readonly lud16?: string | undefined;
  readonly lud06?: string | undefined;
}

export interface LnurlPayParams {
  readonly callback: string;
  readonly minSendable: Msats;
  readonly maxSendable: Msats;
  /** Maximum length of a comment. */
  readonly commentAllowed: number;
  /** The key with which the service signs zap receipts. Undefined if it doesn't write any. */
  readonly receiptPubkey?: string;
}

export interface InvoiceRequest {
  readonly amountMsats: Msats;
  readonly comment?: string | undefined;
  /** A signed zap request as JSON. */
  readonly zapRequest?: string | undefined;
}

const ADDRESS = /^([\w.+-]+)@([\w.-]+)$/;
const MAX_LNURL_LENGTH = 20_000;
const PARAMS_TIMEOUT_MS = 10_000;
const INVOICE_TIMEOUT_MS = 15_000;
const LEAST_SENDABLE = 1_000;

function lightningAddressUrl(address: string): string | undefined {
  const [, name = '', domain] = ADDRESS.exec(address.trim()) ?? [];
  return domain && `https://${domain}/.well-known/lnurlp/${name.toLowerCase()}`;
}

function decodeLnurl(text: string): string | undefined {
  const { words } = readBech32(text.trim().toLowerCase(), BECH32, MAX_LNURL_LENGTH) ?? {};
  const bytes = words && wordsToBytes(words);
  return payableUrl(bytes && new TextDecoder().decode(bytes));
}

export async function resolveLnurlPay(
  { lud06, lud16 }: LightningSource,
  request: typeof fetch = fetch,
): Promise<LnurlPayParams> {
  const endpoint = payableUrl(lud16 && lightningAddressUrl(lud16)) ?? (lud06 && decodeLnurl(lud06));
  if (!endpoint) throw new Error(translate(TEXTS.noAddress));
  const body = await getJson(endpoint, PARAMS_TIMEOUT_MS, request);
  if (!body) throw new Error(translate(TEXTS.unreachable));
  if (body.status === 'ERROR') throw new Error(textOr(body.reason, translate(TEXTS.serviceError)));
  const callback = body.tag === 'payRequest' && payableUrl(body.callback);
  if (!callback) throw new Error(translate(TEXTS.notPayable));
  const { allowsNostr, commentAllowed, maxSendable, minSendable, nostrPubkey } = body;
  return {
    callback,
    minSendable: parseMsats(minSendable) ?? (LEAST_SENDABLE as Msats),
    maxSendable: parseMsats(maxSendable) ?? (Number.MAX_SAFE_INTEGER as Msats),
    commentAllowed: parseMsats(commentAllowed) ?? 0,
    ...(allowsNostr === true && isHex64(nostrPubkey) && { receiptPubkey: nostrPubkey }),
  };
}

export async function fetchZapInvoice(
  { callback, commentAllowed }: LnurlPayParams,
  { amountMsats, comment, zapRequest }: InvoiceRequest,
  request: typeof fetch = fetch,
): Promise<string> {
  const url = new URL(callback);
  url.searchParams.set('amount', String(amountMsats));
  if (comment && commentAllowed > 0) url.searchParams.set('comment', comment.slice(0, commentAllowed));
  if (zapRequest) url.searchParams.set('nostr', zapRequest);
  const body = await getJson(url.href, INVOICE_TIMEOUT_MS, request);
  if (!body) throw new Error(translate(TEXTS.invoiceUnreachable));
  if (body.status === 'ERROR') throw new Error(textOr(body.reason, translate(TEXTS.invoiceRejected)));
  if (typeof body.pr !== 'string' || !body.pr) throw new Error(translate(TEXTS.noInvoice));
  return body.pr;
}

/** The recipient has chosen this URL, so it must not point into the payer's own network. */
function payableUrl(address: unknown): string | undefined {
  if (typeof address !== 'string') return undefined;
  const url = parseUrl(address);
  const isOpen = url?.protocol === 'https:' && !isPrivateHost(address);
  return url && (isOpen || (url.protocol === 'http:' && isConfiguredLocalHost(address))) ? address : undefined;
}

const textOr = (value: unknown, fallback: string): string => (typeof value === 'string' && value ? value : fallback);

/** Errors come with various HTTP statuses, so only the body counts. */
async function getJson(
  url: string,
  timeoutMs: number,
  request: typeof fetch,
): Promise<Record<string, unknown> | undefined> {
  try {
    const response = await request(url, { referrerPolicy: 'no-referrer', signal: AbortSignal.timeout(timeoutMs) });
    return parseJsonObject(await response.text());
  } catch {
    return undefined;
  }
}
