/** A login at a broker with the save that follows it, from the form or from "Generate". */
export const brokerLoginKey = ['user', 'broker', 'login'] as const;
