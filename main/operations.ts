// Joins what the services offer to the pages: one object of functions for each namespace.

export const operations = {};
export type Operations = typeof operations;
