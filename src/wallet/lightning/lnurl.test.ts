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
  ['an address', { lud16: ' Ana@Wallet.example ' }, 'https://Wallet.example/.well-known/lnurlp/ana'],
  ['a code in capitals', { lud06: CODE.toUpperCase() }, 'https://codes.example/pay/ana'],
  ['a wrong address and a code', { lud16: 'ana at home', lud06: CODE }, 'https://codes.example/pay/ana'],
])('finds the service of %s', async (_, source, url) => {
  const { asked, request } = service(PARAMS);
  await resolveLnurlPay(source, request);
  expect(asked).toEqual([url]);
});

test.each([
  ['nowhere', {}, PARAMS, 'Recipient has no lightning address.'],
  [
    'by a code without encryption',
    { lud06: lnurlOf('ana', 'http://codes.example') },
    PARAMS,
    'has no lightning address',
  ],
  ["in the payer's own network", { lud16: 'ana@192.168.0.1' }, PARAMS, 'has no lightning address'],
  ['where nothing answers', { lud06: CODE }, 'Oh no', "Couldn't reach"],
  ['where the answer is no', { lud06: CODE }, { status: 'ERROR', reason: 'On holiday' }, 'On holiday'],
  ['with a way home', { lud06: CODE }, { ...PARAMS, callback: 'https://localhost/' }, "doesn't accept payments"],
])('nobody can be paid %s', async (_, source, answer, message) => {
  await expect(resolveLnurlPay(source, service(answer).request)).rejects.toThrow(message);
});

test('asks for an invoice with as many words as the service takes', async () => {
  const params = await resolveLnurlPay({ lud06: CODE }, service(PARAMS).request);
  const { asked, request } = service({ pr: 'lnbc1' });
  const wish = { amountMsats: toMsats(satsOf(21)), comment: 'Thanks for the ladder' };
  expect(await fetchZapInvoice(params, wish, request)).toBe('lnbc1');
  expect(asked).toEqual(['https://pay.example/?from=1&amount=21000&comment=Thanks+for']);
});
