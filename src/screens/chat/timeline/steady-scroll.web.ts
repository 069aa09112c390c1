/** In a browser the package always reaches its own. */
export const steadyScroll = {};
