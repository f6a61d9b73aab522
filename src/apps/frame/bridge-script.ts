import type { WebxdcApi } from './webxdc-api.ts';
import bridge from './bridge.js?raw';

/** The script at the head of each page of an app. It knows who the person is. */
export function bridgeScript({ selfAddr, selfName, sendUpdateInterval, sendUpdateMaxSize }: WebxdcApi): string {
  const person = JSON.stringify({ selfAddr, selfName, sendUpdateInterval, sendUpdateMaxSize });
  return `{ const person = ${person};\n${bridge}}`;
}
