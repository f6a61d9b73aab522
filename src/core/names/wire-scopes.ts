// Scopes that the store announces when their content has changed, and topics of the background sync.
