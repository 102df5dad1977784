#include "ElementTree/Job.h"

#include "ElementTree/RVOElementIO.h"
#include "InfoManage/Definitions/RvoElemDefine.h"
#include "InfoManage/Definitions/RvoSettingGroup.h"
#include "InfoManage/Items/RvoElementMapIO.h"

namespace {

TEST(DefinitionOrder, TasksMoveTheDefinitionsOfTheirOwnListOnly) {
    const struct {
        z32s task, count, from, to;
    } cases[] = {{RvoCommand_AlignRing, 162, 3, 152},
                 {RvoCommand_AlignRing, 162, 7, 1},
                 {RvoCommand_AlignRing, 161, 7, 7},
                 {RvoCommand_CylinderUnwrap, 140, 7, 137},
                 {RvoCommand_RigidAlign, 137, 3, 128},
                 {RvoCommand_AssemblyAlign, 257, 256, 250},
                 {RvoCommand_AssemblyAlignExternal, 257, 6, 125},
                 {RvoCommand_FreeFormAssembly, 148, 147, 142},
                 {RvoCommand_CircularCuts, 114, 113, 112},
                 {RvoCommand_MeshTemplateMatching, 162, 3, 3}};
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << test.task << " " << test.count);
        Job job;
        for (z32s i = 0; i < test.count; ++i)
            RvoElemDefine_SetIdent(job.addDefinition(RvoSettingGroup_Job, ""), RvoJobSetting_StoreConfigFile);
        RvoElemDefine* const moved = GetElement_DefineItem(job, test.from);
        RvoGlobalParams_SetProfileRecordingMode(job.params(), test.task);
        EXPECT_EQ(RvoElement_UpdateDefineTableOrder(job), 1);
        EXPECT_EQ(itemsOf<RvoElemDefine*>(RvoElementMapIO_OrderMap(RvoElement_ElementMapIO(job)))[test.to],
                  moved);
    }
    Job job;
    job.addDefinition(0, "");
    EXPECT_EQ(RvoElement_UpdateDefineTableOrder(job), 0);
}

}
