import { expect, test } from 'vitest';
import { base32Decode, base32Encode } from './base32.ts';
import { isRealtimeTopicId, webxdcRealtimeTopic, webxdcUrlRealtimeTopic } from './realtime-topic.ts';

test.each([
  ['', ''],
  ['f', 'MY'],
  ['foobar', 'MZXW6YTBOI'],
])('base32Encode turns "%s" into "%s", and base32Decode reverses it', (text, encoded) => {
  const bytes = new TextEncoder().encode(text);
  expect(base32Encode(bytes)).toBe(encoded);
  expect(base32Decode(encoded.toLowerCase())).toEqual(bytes);
});

test('base32Decode ignores extra bits at the end, and returns undefined for invalid text', () => {
  expect(base32Decode('MZ')).toEqual(new TextEncoder().encode('f'));
  for (const text of ['M1', 'MY======', 'ſA']) expect(base32Decode(text)).toBeUndefined();
});

test('webxdcRealtimeTopic returns a new topic each time an app is sent', () => {
  const [first, second] = [webxdcRealtimeTopic('chess.xdc', 'ana'), webxdcRealtimeTopic('chess.xdc', 'ana')];
  expect([isRealtimeTopicId(first), first === second]).toEqual([true, false]);
  expect(isRealtimeTopicId(first.toLowerCase())).toBe(false);
});

test('webxdcUrlRealtimeTopic returns the same topic for the same file and message', () => {
  const topic = webxdcUrlRealtimeTopic('https://files.example/a.xdc/Chess.XDC?x=1', 'm1');
  // SHA-256 of "webxdc-url-realtime-v1:https://files.example/a.xdc/Chess.XDC:m1".
  expect(topic).toBe('R26PO7KK64423JMQLCGXF23VQK6F5CJGRHD4LDQANOWBGJVRC7QA');
  expect(webxdcUrlRealtimeTopic('https://files.example/a.xdc/Chess.XDC', 'm1')).toBe(topic);
  expect(webxdcUrlRealtimeTopic('https://files.example/a.xdc/Chess.XDC', 'm2')).not.toBe(topic);
});
