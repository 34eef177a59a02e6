/** A balance or a cost as it is shown: whole amounts bare, others with two decimals, or more below one. */
export function formatAmount(amount: unknown, decimalsBelowOne = 2) {
  if (typeof amount !== 'number' || !Number.isFinite(amount)) return '0';
  if (Number.isInteger(amount)) return String(amount);
  return amount.toFixed(Math.abs(amount) < 1 ? decimalsBelowOne : 2);
}

/** Sums of fractions miss their whole by a hair; that hair stops nobody. */
export function isSufficient(available: number, required: number) {
  return required <= 0 || available + 0.000001 >= required;
}
