import type { Operations } from '../main/operations.js';

export type PageApi = { [Namespace in keyof Operations]: Operations[Namespace] };
