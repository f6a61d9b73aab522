// Keys of local and per-tab storage.

export const LOGIN_KEY = 'ostrel:login';
