interface NoDataFoundIllustrationProps {
  /** Colour of the ground. */
  fill?: string;
  width?: number | string;
  height?: number | string;
}

/** Stands here until the real drawing does. */
export const NoDataFoundIllustration = ({
  fill = '#0b0e14',
  width = 'auto',
  height = 'auto',
}: NoDataFoundIllustrationProps) => (
  <svg
    xmlns="http://www.w3.org/2000/svg"
    viewBox="0 0 3710 3710"
    width={width}
    height={height}
    aria-hidden="true"
  >
    <path d="M0 0h3710v3710H0z" fill={fill} />
    <path d="M800 1000h2110v1400H800zM600 2480h2510v160H600z" fill="#2b3f72" />
    <path d="M900 1100h1910v1200H900z" fill="#4f86e8" />
    <circle cx="2200" cy="1900" r="380" fill="#fff" fillOpacity="0.5" stroke="#1d2c55" strokeWidth="110" />
  </svg>
);
