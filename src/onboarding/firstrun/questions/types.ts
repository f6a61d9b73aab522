/** "notifications" is about the Android app's own service, "webpush" about browsers. */
export type Question = 'notifications' | 'webpush' | 'battery';
