/** Runs the registrations of one group. The first that fails ends its group, and only that. */
export const registerGroup = (name: string, register: () => void): boolean => {
  try {
    register();
    return true;
  } catch (error) {
    console.error(`${name}------------>`, error);
    return false;
  }
};
