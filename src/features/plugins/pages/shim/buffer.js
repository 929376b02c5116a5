export const { Buffer } = window.__tkq;
export const constants = { MAX_LENGTH: 2 ** 31 - 1 };

export default { Buffer, constants };
