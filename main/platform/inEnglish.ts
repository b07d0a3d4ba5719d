/**
 * Lets programs speak English, because some of their words are recognised, and leaves the operator his
 * letters, sorting and numbers. With `LC_ALL=C`, many couldn't read an "ü". Where his locale is C,
 * they speak English anyway.
 */
export const IN_ENGLISH = { LANGUAGE: "en" } as const;
