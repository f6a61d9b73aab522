/**
 * Fills the placeholders of a URL: `{name}` with the value as one URI component, `{+name}` with the value as a whole
 * URI, whose own escapes stay as they are. A placeholder without a value becomes empty.
 */
export const fillUrlTemplate = (template: string, values: Readonly<Record<string, string>>): string =>
  template.replace(/\{(\+?)(\w+)\}/g, (_, whole: string, name: string) => {
    const value = Object.hasOwn(values, name) ? (values[name] ?? '') : '';
    return whole ? encodeURI(value).replace(/%25([0-9a-f]{2})/gi, '%$1') : encodeURIComponent(value);
  });
