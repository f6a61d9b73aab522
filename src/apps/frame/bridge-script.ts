import type { WebxdcApi } from './webxdc-api.ts';
import bridge from './bridge.js?raw';

/**
 * The script at the start of each page of an app. It contains the user's identity, and how many updates the app may
 * send.
 */
export function bridgeScript(
  { selfAddr, selfName, sendUpdateInterval, sendUpdateMaxSize }: WebxdcApi,
  updatesLeft: number,
): string {
  const person = JSON.stringify({ selfAddr, selfName, sendUpdateInterval, sendUpdateMaxSize });
  return `{ const person = ${person}, updatesLeft = ${updatesLeft};\n${bridge}}`;
}
