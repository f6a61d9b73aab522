import type { Bytes } from '../types.ts';

/** Packs numbers bit by bit, the most significant bit first. */
export class BitWriter {
  #bytes: Bytes;
  #length = 0;
  /** Bits that don't fill a byte yet, at most 7. */
  #held = 0;
  #heldBits = 0;

  constructor(expectedBytes: number) {
    this.#bytes = new Uint8Array(Math.max(16, expectedBytes));
  }

  /** Writes the lowest `bits` bits of a number, at most 32. Negative numbers are in two's complement. */
  write(value: number, bits: number): void {
    let left = bits;
    while (left > 0) {
      const taken = Math.min(left, 8 - this.#heldBits);
      left -= taken;
      this.#held = (this.#held << taken) | ((value >>> left) & ((1 << taken) - 1));
      this.#heldBits += taken;
      if (this.#heldBits === 8) this.#flush();
    }
  }

  writeBytes(bytes: Iterable<number>): void {
    for (const byte of bytes) this.write(byte, 8);
  }

  /** Writes the quotient as a number of zeros, followed by a one, and then the remainder in `parameter` bits. */
  writeRice(folded: number, parameter: number): void {
    for (let zeros = folded >>> parameter; zeros > 0; zeros -= 32) this.write(0, Math.min(zeros, 32));
    this.write(1, 1);
    this.write(folded, parameter);
  }

  alignToByte(): void {
    if (this.#heldBits > 0) this.write(0, 8 - this.#heldBits);
  }

  /** All complete bytes so far. */
  peek(): Bytes {
    return this.#bytes.subarray(0, this.#length);
  }

  #flush(): void {
    if (this.#length === this.#bytes.length) {
      const larger = new Uint8Array(this.#bytes.length * 2);
      larger.set(this.#bytes);
      this.#bytes = larger;
    }
    this.#bytes[this.#length++] = this.#held;
    this.#held = 0;
    this.#heldBits = 0;
  }
}
