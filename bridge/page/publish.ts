// Runs first in every page and publishes its globals.
export {};
