import type { Platform } from '../shell/platform';

const SHOWN_FOR = 3000;

export const registerNotifications = (platform: Platform): void => {
  platform.listen('send-notification', (_, { title, message }) => {
    const notification = platform.notify({
      title: title || 'Notification',
      body: message || 'You have a new message!',
    });
    setTimeout(() => notification.close(), SHOWN_FOR);
  });
};
