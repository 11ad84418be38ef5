import Box from '@mui/material/Box';
import Drawer from '@mui/material/Drawer';
import type { Theme } from '@mui/material/styles';
import Tab from '@mui/material/Tab';
import Tabs from '@mui/material/Tabs';
import useMediaQuery from '@mui/material/useMediaQuery';
import { type ReactNode, Suspense } from 'react';
import { useLocation } from 'react-router';
import { useWhenChanged } from '../../../model/page';
import { a11yProps, TabPanel, useUtilityStoreContext } from '../../../ui/page';
import { logoutColours } from '../logoutColours';
import { Broker, Profile, SettingStoreProvider, SettingsForm } from '../screens';
import { ContactSupport } from './ContactSupport';

/** The pages of the drawer, in the order of `settingTabs`. */
const pages: { label: string; content: ReactNode }[] = [
  {
    label: 'Setting',
    content: (
      <SettingStoreProvider>
        <SettingsForm />
      </SettingStoreProvider>
    ),
  },
  { label: 'Profile', content: <Profile /> },
  { label: 'Broker', content: <Broker /> },
  { label: 'Support', content: <ContactSupport /> },
];

const LOGOUT = pages.length;

interface ProfileTabsProps {
  openSetting: boolean;
  setOpenSetting: (open: boolean) => void;
  handleLogout: () => void;
  isLoggingOut: boolean;
}

/** The settings drawer. Text that was typed into a tab and not saved is lost when the user leaves the tab. */
export const ProfileTabs = ({
  openSetting,
  setOpenSetting,
  handleLogout,
  isLoggingOut,
}: ProfileTabsProps) => {
  const { settingTab, setSettingTab } = useUtilityStoreContext();
  const isNarrow = useMediaQuery((theme: Theme) => theme.breakpoints.down('md'));
  const { pathname } = useLocation();

  // The drawer closes with the page that it stands on.
  useWhenChanged([pathname, setOpenSetting], () => () => setOpenSetting(false));

  return (
    <Drawer
      anchor="right"
      open={openSetting}
      onClose={() => setOpenSetting(false)}
      slotProps={{
        paper: {
          'aria-label': 'Settings',
          sx: {
            // The top bar stays in view above the drawer.
            pt: '50px',
            width: { xs: '100%', md: 900 },
            maxWidth: '100%',
            flexDirection: { md: 'row' },
          },
        },
      }}
    >
      <Tabs
        orientation={isNarrow ? 'horizontal' : 'vertical'}
        variant="scrollable"
        value={settingTab}
        onChange={(_, tab) => (tab === LOGOUT ? handleLogout() : setSettingTab(tab))}
        aria-label="Settings"
        sx={{
          flexShrink: 0,
          p: 1,
          width: { md: 100 },
          borderRight: { md: 1 },
          borderColor: { md: 'divider' },
        }}
      >
        {pages.map(({ label }, index) => (
          <Tab key={label} label={label} {...a11yProps(index)} />
        ))}
        <Tab label="Logout" disabled={isLoggingOut} sx={logoutColours} />
      </Tabs>
      <Box sx={{ flex: 1, minWidth: 0, overflowY: 'auto' }}>
        {pages.map(({ label, content }, index) => (
          <TabPanel key={label} value={settingTab} index={index}>
            <Suspense>{content}</Suspense>
          </TabPanel>
        ))}
      </Box>
    </Drawer>
  );
};
