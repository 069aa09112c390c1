// A browser has its random source.
export {};
