import type { SVGProps } from 'react';

/** Stands here until the real drawing does. */
export const NoSupport = (attributes: SVGProps<SVGSVGElement>) => (
  <svg
    xmlns="http://www.w3.org/2000/svg"
    viewBox="0 0 500 400"
    style={{ width: 400, height: 400 }}
    aria-hidden="true"
    {...attributes}
  >
    <path d="M110 90h280v180H110zM80 290h340v16H80z" fill="#263238" />
    <path d="M124 104h252v152H124z" fill="#407bff" />
    <circle cx="250" cy="180" r="34" fill="#fff" />
    <path d="m226 204 48-48" stroke="#407bff" strokeWidth="10" />
  </svg>
);
