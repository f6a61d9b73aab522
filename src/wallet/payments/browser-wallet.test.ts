import { expect, test } from 'vitest';
import { browserWallet } from './browser-wallet.ts';

test.each([
  ['User rejected', 'refused'],
  ['Prompt was closed', 'refused'],
  ['payment was canceled by the user', 'refused'],
  ['FAILURE_REASON_INSUFFICIENT_BALANCE', 'refused'],
  ['no_route', 'refused'],
  ['invoice is already paid', 'paid'],
  ['context canceled', 'no trace'],
  ['connect ECONNREFUSED 127.0.0.1:8080', 'no trace'],
  ['The user aborted a request.', 'no trace'],
  ['no route to host', 'no trace'],
  ['payment failed: context deadline exceeded', 'no trace'],
  ['net::ERR_INSUFFICIENT_RESOURCES', 'no trace'],
])('browserWallet reads the error "%s" as: %s', async (reason, says) => {
  const wallet = browserWallet({ enable: async () => {}, sendPayment: () => Promise.reject(new Error(reason)) });
  expect(await wallet.pay('', async () => {})).toMatchObject([{ says }]);
});
