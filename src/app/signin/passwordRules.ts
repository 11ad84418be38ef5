type Rule = readonly [isMet: RegExp, item: string];

/** What a password needs. Sign-up and a later change differ in the special characters that count, and in the words. */
const rules = {
  signUp: [
    [/.{8}/s, '8+ characters'],
    [/[A-Z]/, '1 uppercase letter'],
    [/\d/, '1 number'],
    // Every mark of ASCII but the back quote and the tilde.
    [/[!-/:-@[-_{-}]/, '1 special character'],
  ],
  change: [
    [/.{8}/s, '8+ characters'],
    [/[A-Z]/, '1 uppercase'],
    [/\d/, '1 number'],
    [/[@$!%*?&]/, '1 special character'],
  ],
} satisfies Record<string, Rule[]>;

/** What a password lacks, in words; empty when it lacks nothing. */
export const passwordComplaint = (password: string, use: keyof typeof rules): string => {
  const missing = rules[use].filter(([isMet]) => !isMet.test(password)).map(([, item]) => item);
  return missing.length > 0 ? `Password must include: ${missing.join(', ')}.` : '';
};
