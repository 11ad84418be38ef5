import { createSvgIcon } from '@mui/material/utils';

/** The logo of the X network. */
export const XIcon = createSvgIcon(
  <path
    fillRule="evenodd"
    d="M1.3 2.25h6.8l4.7 6.2 5.4-6.2h3.3l-7.2 8.2 8.5 11.3H16l-5.1-6.8-5.9 6.8H1.7l7.7-8.8zm3.8 1.9 11.9 15.7h2L7.1 4.15z"
  />,
  'X',
);
