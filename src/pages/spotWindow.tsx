import { createRoot } from 'react-dom/client';

createRoot(document.getElementById('root')!).render(
  <p style={{ color: 'white' }}>This window shows nothing yet.</p>,
);
