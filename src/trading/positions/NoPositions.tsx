/** What an empty grid says. */
export const NoPositions = () => 'No positions';
