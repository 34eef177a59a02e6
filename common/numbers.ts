/** The nearest number within the bounds. Where they cross, the lower one holds. */
export const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));

/** An empty list still has its first page. */
export const pageCount = (total: number, pageSize: number) => Math.max(1, Math.ceil(total / pageSize));
