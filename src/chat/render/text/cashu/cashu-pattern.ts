/** Finds ecash in a text. Its source is also part of the pattern for all pieces. Only the card decodes the token. */
export const CASHU_TOKEN_PATTERN = /(?:cashu:)?cashu[AB][A-Za-z0-9_-]{20,}={0,2}/;
