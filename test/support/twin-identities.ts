/** Two places with the same short key. Whoever wants to pass for another one finds such an identity within minutes. */
export const TWINS = ['d66916db-69cd-49ad-ba94-fc089c01155e', '7b8931af-659a-4748-a61b-ce95eb822811'] as const
