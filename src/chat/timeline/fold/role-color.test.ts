import { expect, test } from 'vitest';
import { parseColorHex, roleColorHex } from './role-color.ts';

test.each([
  [0xff_0a_0b_0c, '#0a0b0c'],
  [0x01_00_00_00, undefined],
  [Number.NaN, undefined],
])('roleColorHex(%s)', (color, hex) => expect(roleColorHex(color)).toBe(hex));

test.each([
  [' #0A0b0c ', 0x0a0b0c],
  ['0a0b0c', 0x0a0b0c],
  ['#abc', 0],
])('parseColorHex(%s)', (text, color) => expect(parseColorHex(text)).toBe(color));
