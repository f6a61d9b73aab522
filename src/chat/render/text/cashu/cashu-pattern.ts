/** How ecash is found in a text; its source goes into the pattern of all pieces. Only its card reads what it is worth. */
export const CASHU_TOKEN_PATTERN = /(?:cashu:)?cashu[AB][A-Za-z0-9_-]{20,}={0,2}/;
