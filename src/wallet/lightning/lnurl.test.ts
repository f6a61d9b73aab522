import { expect, test } from 'vitest';
import { lnurlOf } from '../../../test/network/invoices.ts';
import { toMsats, satsOf } from '../amounts.ts';
import { fetchZapInvoice, resolveLnurlPay } from './lnurl.ts';

const CODE = lnurlOf('ana', 'https://codes.example');
const PARAMS = { tag: 'payRequest', callback: 'https://pay.example/?from=1', commentAllowed: 10 };

/** Returns this answer for every URL, and records the URLs. */
function service(answer: object | string) {
  const asked: string[] = [];
  const request: typeof fetch = async (address) => {
    asked.push(address as string);
    return new Response(typeof answer === 'string' ? answer : JSON.stringify(answer), { status: 400 });
  };
  return { asked, request };
}

test.each([
  ['a Lightning address', { lud16: ' Ana@Wallet.example ' }, 'https://Wallet.example/.well-known/lnurlp/ana'],
  ['an LNURL in capitals', { lud06: CODE.toUpperCase() }, 'https://codes.example/pay/ana'],
  [
    'an LNURL beside an invalid Lightning address',
    { lud16: 'ana at home', lud06: CODE },
    'https://codes.example/pay/ana',
  ],
])('resolveLnurlPay asks the service of %s', async (_, source, url) => {
  const { asked, request } = service(PARAMS);
  await resolveLnurlPay(source, request);
  expect(asked).toEqual([url]);
});

test.each([
  ['nowhere', {}, PARAMS, 'Recipient has no lightning address.'],
  ['to an unencrypted URL', { lud06: lnurlOf('ana', 'http://codes.example') }, PARAMS, 'has no lightning address'],
  ['into a private network', { lud16: 'ana@192.168.0.1' }, PARAMS, 'has no lightning address'],
  ['to a service with an invalid answer', { lud06: CODE }, 'Oh no', "Couldn't reach"],
  ['to a service that refuses', { lud06: CODE }, { status: 'ERROR', reason: 'On holiday' }, 'On holiday'],
  [
    'to a service with a local callback URL',
    { lud06: CODE },
    { ...PARAMS, callback: 'https://localhost/' },
    "doesn't accept payments",
  ],
])('resolveLnurlPay rejects a recipient whose address leads %s', async (_, source, answer, message) => {
  await expect(resolveLnurlPay(source, service(answer).request)).rejects.toThrow(message);
});

test('fetchZapInvoice shortens the comment at a word boundary to the length that the service allows', async () => {
  const params = await resolveLnurlPay({ lud06: CODE }, service(PARAMS).request);
  const { asked, request } = service({ pr: 'lnbc1' });
  const wish = { amountMsats: toMsats(satsOf(21)), comment: 'Thanks for the ladder' };
  expect(await fetchZapInvoice(params, wish, request)).toBe('lnbc1');
  expect(asked).toEqual(['https://pay.example/?from=1&amount=21000&comment=Thanks+for']);
});
