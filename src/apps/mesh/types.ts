/** A conversation of the mesh: with everybody in range, or with one of them. */
export type MeshRoom = { readonly kind: 'nearby' } | { readonly kind: 'peer'; readonly peerID: string };
