/**
 * A number that wasn't written as an integer, so that it is serialised as it was. Extends `Number`, because structured
 * cloning to and from workers preserves that but no custom classes.
 */
export class DecimalNumber extends Number {}
