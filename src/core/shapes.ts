// Validators for JSON written by users, relays and older builds. A shape returns the value with only its known fields,
// or `WRONG`.
import { parseUrl } from './urls/parse-url.ts';

export const WRONG = Symbol('wrong');

export type Shape<Value> = (input: unknown) => Value | typeof WRONG;
export type ShapeValue<Of> = Of extends Shape<infer Value> ? Value : never;

type Fields = Readonly<Record<string, Shape<unknown>>>;
type OptionalNames<Of> = { [Name in keyof Of]: undefined extends ShapeValue<Of[Name]> ? Name : never }[keyof Of];
type ObjectOf<Of> = { [Name in Exclude<keyof Of, OptionalNames<Of>>]: ShapeValue<Of[Name]> } & {
  [Name in OptionalNames<Of>]?: ShapeValue<Of[Name]>;
};

export const text: Shape<string> = (input) => (typeof input === 'string' ? input : WRONG);
export const flag: Shape<boolean> = (input) => (typeof input === 'boolean' ? input : WRONG);
export const number: Shape<number> = (input) => (Number.isFinite(input) ? (input as number) : WRONG);
export const url: Shape<string> = (input) =>
  typeof input === 'string' && parseUrl(input) ? input.trim().replace(/[\t\n\r]/g, '') : WRONG;

export const oneOf =
  <const Value>(...values: readonly Value[]): Shape<Value> =>
  (input) =>
    values.includes(input as Value) ? (input as Value) : WRONG;

/** Accepts only those values of a shape that pass the test. */
export const where =
  <Value>(shape: Shape<Value>, isRight: (value: Value) => boolean): Shape<Value> =>
  (input) => {
    const value = shape(input);
    return value !== WRONG && isRight(value) ? value : WRONG;
  };

export const either =
  <First, Second>(first: Shape<First>, second: Shape<Second>): Shape<First | Second> =>
  (input) => {
    const value = first(input);
    return value === WRONG ? second(input) : value;
  };

/** A field that may be missing. */
export const optional =
  <Value>(shape: Shape<Value>): Shape<Value | undefined> =>
  (input) =>
    input === undefined ? undefined : shape(input);

/** A field that may be missing. A wrong value only drops the field, not the record around it. */
export const dropped =
  <Value>(shape: Shape<Value>): Shape<Value | undefined> =>
  (input) =>
    valueOf(shape, input);

export const list =
  <Value>(item: Shape<Value>): Shape<Value[]> =>
  (input) => {
    if (!Array.isArray(input)) return WRONG;
    const values = input.map(item);
    return values.includes(WRONG) ? WRONG : (values as Value[]);
  };

/** An object with any field names, each with a value of this shape. */
export const record =
  <Value>(value: Shape<Value>): Shape<Record<string, Value>> =>
  (input) =>
    isRecord(input) ? readFields(Object.keys(input), () => value, input) : WRONG;

export const object =
  <const Of extends Fields>(fields: Of): Shape<ObjectOf<Of>> =>
  (input) =>
    isRecord(input) ? readFields<ObjectOf<Of>>(Object.keys(fields), (name) => fields[name]!, input) : WRONG;

/** An object whose unknown fields stay as they are. */
export const openObject =
  <const Of extends Fields>(fields: Of): Shape<ObjectOf<Of> & Record<string, unknown>> =>
  (input) =>
    isRecord(input)
      ? readFields(
          Object.keys({ ...fields, ...input }),
          (name) => (Object.hasOwn(fields, name) ? fields[name]! : any),
          input,
        )
      : WRONG;

/** The validated value; undefined when it is wrong. */
export function valueOf<Value>(shape: Shape<Value>, input: unknown): Value | undefined {
  const value = shape(input);
  return value === WRONG ? undefined : value;
}

/** The object in a JSON text; undefined when the text contains anything else. */
export function parseJsonObject(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

const any: Shape<unknown> = (input) => input;

export const isRecord = (input: unknown): input is Record<string, unknown> =>
  typeof input === 'object' && input !== null && !Array.isArray(input);

export const isTextList = (input: unknown): input is string[] =>
  Array.isArray(input) && input.every((item) => typeof item === 'string');

function readFields<Result>(
  names: readonly string[],
  shapeOf: (name: string) => Shape<unknown>,
  input: Readonly<Record<string, unknown>>,
): Result | typeof WRONG {
  const result: Record<string, unknown> = {};
  for (const name of names) {
    // Assigning it would change the record's prototype instead of adding a field.
    if (name === '__proto__') continue;
    const value = shapeOf(name)(Object.hasOwn(input, name) ? input[name] : undefined);
    if (value === WRONG) return WRONG;
    if (value !== undefined || Object.hasOwn(input, name)) result[name] = value;
  }
  return result as Result;
}
