/** A number that was not written as an integer. It writes itself back as the same number. */
export class DecimalNumber {
  readonly value: number;

  constructor(value: number) {
    this.value = value;
  }

  toJSON(): number {
    return this.value;
  }
}
