import { configure } from '@testing-library/react';
import { vi } from 'vitest';

/** Some screens load their code when they first show, and a busy machine takes its time over that. */
configure({ asyncUtilTimeout: 15_000 });
vi.setConfig({ testTimeout: 40_000 });
