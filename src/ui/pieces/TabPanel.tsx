import Box, { type BoxProps } from '@mui/material/Box';

interface TabPanelProps extends Omit<BoxProps, 'id'> {
  /** Index of the selected tab. */
  value: number;
  /** Index of this panel's tab. */
  index: number;
}

/** What one tab shows; mounted only while the tab is selected. */
export const TabPanel = ({ children, value, index, ...rest }: TabPanelProps) => (
  <Box
    role="tabpanel"
    id={`vertical-tabpanel-${index}`}
    aria-labelledby={`vertical-tab-${index}`}
    hidden={value !== index}
    {...rest}
  >
    {value === index && children}
  </Box>
);

/** Ties a tab to its panel. */
export const a11yProps = (index: number) => ({
  id: `vertical-tab-${index}`,
  'aria-controls': `vertical-tabpanel-${index}`,
});
