/**
 * Counts the characters that all text searches pass while `work` runs. Unlike the time taken, the result is the same on
 * every machine. It doesn't include backtracking within a regular expression.
 */
export function countSearchedCharacters(work: () => void): number {
  let count = 0;
  // oxlint-disable-next-line typescript/unbound-method -- called with the right object below
  const [exec, indexOf, includes] = [RegExp.prototype.exec, String.prototype.indexOf, String.prototype.includes];
  RegExp.prototype.exec = function (text) {
    const from = this.global || this.sticky ? this.lastIndex : 0;
    const match = exec.call(this, text);
    const isAnchored = this.sticky || (this.source.startsWith('^') && !this.multiline);
    if (match) count += match.index - from + match[0].length + 1;
    else count += isAnchored ? 1 : Math.max(text.length - from, 0);
    return match;
  };
  String.prototype.indexOf = function (part, from = 0) {
    const found = indexOf.call(this, part, from);
    count += Math.max((found < 0 ? this.length : found) - from, 0) + 1;
    return found;
  };
  String.prototype.includes = function (part, from = 0) {
    return this.indexOf(part, from) >= 0;
  };
  try {
    work();
  } finally {
    RegExp.prototype.exec = exec;
    Object.assign(String.prototype, { indexOf, includes });
  }
  return count;
}
