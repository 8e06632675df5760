/** Readies the partition's folder and answers the engine flags that open a page in it. */
export type ProfileFlags = (partition: string | undefined) => Promise<readonly string[]>
