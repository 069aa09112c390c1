/** The device of a test always has room. */
export const canKeepProfile = async () => true;

export const isLostWhenIdle = async () => false;
