// React warns about act() unless the test environment says that it knows it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
