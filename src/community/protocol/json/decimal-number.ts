/**
 * A number that was not written as an integer. It writes itself back as the same number, and is still a `Number` after a
 * worker has handed it on, which leaves nothing of other classes.
 */
export class DecimalNumber extends Number {}
