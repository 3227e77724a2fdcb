/*
 * Holds the seed of the study template as plain data; the template builder makes its bundle and
 * listing from it.
 */
import type { TemplateSeed } from '../template-seed'
import learningMethods from './learning-methods.md'
import rolePrompt from './role.md'
import systemPrompt from './system.md'

/**
 * With no apps or agents, the work rests on the prompts, one knowledge document and one skill. The
 * cron entry means 20:00 each day and starts out disabled.
 */
export const studyCoach: TemplateSeed = {
  id: 'study-coach',
  name: '学习教练',
  description: '把学习目标拆成每天的小任务，用提问帮助您真正记住。',
  category: '教育学习',
  tags: ['学习', '计划', '复习'],
  icon: 'partner/partner_education',
  role: {
    positioning: '陪您把想学的东西学完：定计划、讲明白、常提问。',
    duties: ['制定学习计划', '用例子讲解概念', '出题并讲评'],
    goals: ['学过的内容一周以后还能说出来'],
    tone: '耐心、鼓励',
    boundaries: { inScope: ['学习方法', '讲解', '练习题'], outOfScope: ['代写作业和论文', '考试作弊'] },
  },
  rolePrompt,
  systemPrompt,
  apps: [],
  agents: [],
  schedules: [
    {
      id: 'study-coach-daily-review',
      name: '每晚复习提问',
      cron: '0 20 * * *',
      target: { type: 'prompt' },
      params: { prompt: '根据最近学过的内容，出三道复习题。先只给题目，等我回答以后再讲评。' },
      enabled: false,
    },
  ],
  docs: { '学习方法.md': learningMethods },
  skills: ['plain-language'],
}
