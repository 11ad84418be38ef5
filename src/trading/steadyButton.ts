/** Room for two lines on a button whose label changes: one that grew would push its neighbours under the pointer. */
export const steadyButton = (width: number) => ({
  width,
  height: 28,
  px: 0.5,
  py: 0,
  lineHeight: 1.1,
  whiteSpace: 'normal',
});
