/** Runs the registrations of one group. The first failure ends this group, but no other. */
export const registerGroup = (name: string, register: () => void): boolean => {
  try {
    register();
    return true;
  } catch (error) {
    console.error(`${name}------------>`, error);
    return false;
  }
};
